#pragma once

#include <filesystem>
#include <string>

#include "base/background.h"

// Sealing of sessions. In the homes that agent programs get from the app, the transcript of a conversation is
// readable only while a turn of it runs.
namespace providers {

struct KeptSession {
    std::filesystem::path home;
    std::string method;
    std::string id;  // empty if the program kept none
};

// Makes bring_back() wait until put_away() has ended, so that no transcript disappears while a program reads
// it.
void begin_to_put_away(const KeptSession& session);

// Seals the session's transcripts and removes its content from the program's own lists. Deletes what can't be
// sealed. Never fails.
void put_away(const KeptSession& session);

// Returns work that seals the sessions of interrupted runs. Call before the first run.
base::Background::Work put_away_left(const std::filesystem::path& profile_folder);

// Waits until put_away() has ended. Call before removing the session's files, which would otherwise reappear
// sealed.
void wait_until_put_away(const std::string& session);

// Unseals the transcripts for the program. Returns false if there is none or one can't be read.
bool bring_back(const KeptSession& session);

}  // namespace providers
