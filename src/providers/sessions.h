#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "store/profile.h"

// Claude Code and Codex store a session for each conversation in their own folder, which the next turn
// resumes. A settings row of the conversation contains what the app has to know for that.
namespace providers {

std::string session_row_id(std::string_view conversation);  // returns the row's id
bool is_session_id(std::string_view text);

// Whether the row's session is recent, short and small enough to resume. False for null.
bool is_resumable(const Json& row, std::int64_t now);

// Returns the files and folders of a session in an agent program's home.
std::vector<std::filesystem::path> find_session_files(const std::filesystem::path& home,
                                                      std::string_view method, std::string_view session);

// Removes the conversation's session, its files and its row. Never fails.
void delete_session(store::Profile& profile, std::string_view conversation);

// Returns the ids of sessions in this home whose transcripts are readable.
std::vector<std::string> readable_sessions(const std::filesystem::path& home, std::string_view method);

// Removes the files of the session that the row describes. Never fails.
void remove_session_files(const std::filesystem::path& profile, const Json& row);

// Removes the remains of interrupted sealing and unsealing. Must not be called while a turn runs.
void remove_unfinished_session_files(const std::filesystem::path& home, std::string_view method);

// Removes transcripts that nobody has written to for three hours. Such sessions are never resumed.
void remove_stale_sessions(const std::filesystem::path& home, std::string_view method);

}  // namespace providers
