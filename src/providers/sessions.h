#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "store/profile.h"

// Claude Code and Codex keep a session of each conversation in their own folder, from which its next turn
// goes on. What the app has to know for that stands in a settings row of the conversation.
namespace providers {

std::string session_row(std::string_view conversation);  // the row's id
bool is_session_id(std::string_view text);

// Whether the row's session is young, short and small enough to go on with. A null row is not.
bool is_continuing(const Json& row, std::int64_t now);

// The files and folders of a session in an agent program's home.
std::vector<std::filesystem::path> find_session_files(const std::filesystem::path& home,
                                                      std::string_view method, std::string_view session);

// Removes the conversation's session, its files and its row. Never fails.
void forget_session(store::Profile& profile, std::string_view conversation);

// The ids of sessions there whose transcripts can be read.
std::vector<std::string> readable_sessions(const std::filesystem::path& home, std::string_view method);

// Removes the files of the session in such a row. Never fails.
void remove_session_files(const std::filesystem::path& profile, const Json& row);

// What a kill has left of logs that were being sealed or opened. Not while any turn runs.
void remove_half_sessions(const std::filesystem::path& home, std::string_view method);

// Removes logs that nobody has written to for hours: such a session is never gone on with.
void remove_stale_sessions(const std::filesystem::path& home, std::string_view method);

}  // namespace providers
