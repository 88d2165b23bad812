#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

namespace store {

// Agent programs write a log for each session, named "ID.jsonl", or "ID.jsonl.sealed" once it is archived.
// Codex puts a prefix before the id.
inline constexpr std::string_view archived_extension = ".sealed";

enum class SessionKind { codex, other };
bool is_file_of_session(std::string_view file_name, std::string_view session, SessionKind kind);

// Returns the session id at the end of such a name.
std::optional<std::string> session_id_in_name(std::string_view file_name);

// Whether this is a log that nobody has written to for three hours. Symlinks don't count.
bool is_stale_session_file(const std::filesystem::path& file, std::int64_t now);

// Returns the folder that Claude Code keeps beside a session's log.
std::filesystem::path folder_of_session_file(std::filesystem::path file);

}  // namespace store
