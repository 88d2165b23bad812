#pragma once

#include <filesystem>
#include <string>

#include "base/background.h"

// Sealing of sessions. In the homes that agent programs get from the app, the transcript of a conversation is
// readable only while a turn of it runs.
namespace providers {

struct StoredSession {
    std::filesystem::path home;
    std::string method;
    std::string id;  // empty if the program kept none
};

// Makes restore_session() wait until archive_session() has ended, so that no transcript disappears while a
// program reads it.
void begin_archiving(const StoredSession& session);

// Seals the session's transcripts and removes its content from the program's own lists. Deletes what can't be
// sealed. Never fails.
void archive_session(const StoredSession& session);

// Returns work that seals the sessions of interrupted runs. Call before the first run.
base::Background::Work archive_leftover_sessions(const std::filesystem::path& profile_folder);

// Waits until archive_session() has ended. Call before removing the session's files, which would otherwise
// reappear sealed.
void wait_until_archived(const std::string& session);

// Unseals the transcripts for the program. Returns false if there is none or one can't be read.
bool restore_session(const StoredSession& session);

}  // namespace providers
