#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "providers/agent_run.h"
#include "store/records.h"

// Which boards an agent may use in a run: its own ones, those of the project, and those that the person
// names.
namespace vision {

// Of a task: the boards that the person named, which stay named when they are renamed meanwhile.
inline constexpr const char* named_boards = "namedBoards";

std::vector<store::Record> list_usable_boards(store::Connection& db, const Json& task);

// Whether `named`, as agents write it, means that board: its name or its id.
bool is_called(const Json& board, std::string_view named);

// Where the run's tools find the boards and note what the agent wants of them.
inline constexpr const char* boards_file = "boards.json";
std::filesystem::path agent_requests_folder(const std::filesystem::path& profile, std::string_view task);

std::optional<providers::ToolServer> offer_boards(const providers::AgentRun& agent);
std::string tell_boards(store::Connection& db, const Json& task);

}  // namespace vision
