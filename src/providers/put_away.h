#pragma once

#include <filesystem>
#include <string>

#include "base/background.h"

// What agent programs keep of a conversation in the homes that they get from the app lies there readable only
// while a turn of it runs.
namespace providers {

struct KeptSession {
    std::filesystem::path home;
    std::string method;
    std::string id;  // empty: the program kept none
};

// Until put_away() has ended, bring_back() waits: a transcript must never go from under a program that reads
// it.
void begin_to_put_away(const KeptSession& session);

// Seals the transcripts of the session, and lets the program's own lists forget what it was about. What can't
// be sealed is removed. Never fails.
void put_away(const KeptSession& session);

// The same for the sessions of runs that were cut off. To be called before the first run.
base::Background::Work put_away_left(const std::filesystem::path& profile_folder);

// Whoever removes its files waits for that, too: else they would come back sealed.
void wait_until_put_away(const std::string& session);

// Opens the transcripts for the program again. False when none of them can be read.
bool bring_back(const KeptSession& session);

}  // namespace providers
