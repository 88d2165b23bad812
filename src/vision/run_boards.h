#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "providers/agent_run.h"
#include "store/records.h"

// Boards that an agent may use in a run: its own, those of the project, and those that the user names.
namespace vision {

// Task member with the boards that the user named, which stay usable if they are renamed meanwhile.
inline constexpr const char* named_boards = "namedBoards";

std::vector<store::Record> list_usable_boards(store::Connection& db, const Json& task);

// Whether `named`, as agents write it, is the board's name or id.
bool matches_name_or_id(const Json& board, std::string_view named);

// The folder in which the tools of a run find the boards (`boards_file`) and store the agent's requests.
inline constexpr const char* boards_file = "boards.json";
std::filesystem::path agent_requests_folder(const std::filesystem::path& profile, std::string_view task);

std::optional<providers::ToolServer> offer_boards(const providers::AgentRun& agent);
std::string boards_note(store::Connection& db, const Json& task);

}  // namespace vision
