#pragma once

#include <chrono>
#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "store/workspace.h"

// Approval of an agent's actions by the user. The agent program starts a tool server that asks, and the app
// answers. Both use small files in a folder of the run.
namespace tools {

// Returns the folder of the run's requests. Fails with "Invalid run" if the id is not a valid folder name.
std::filesystem::path approval_folder(const std::filesystem::path& profile, std::string_view run_id);

inline constexpr const char* declined = "The user declined this action in Tavrel";

// Asks the user and waits up to 30 minutes for the decision. Errors count as a refusal that tells the agent
// the reason. `is_over` ends the wait when the answer is no longer needed.
Json ask_for_approval(
    const std::filesystem::path& folder, const Json& arguments,
    const std::function<bool()>& is_over = [] { return false; });

// Deletes the requests of a run that has ended. They can contain whole files.
void delete_requests(const std::filesystem::path& profile, std::string_view run_id);

// Returns the requests without a decision, oldest first.
std::vector<Json> waiting_requests(const std::filesystem::path& profile, std::string_view run_id);

struct Answer {
    bool allow = false;
    bool always = false;  // allow this tool for good, in this run and for this agent
};
void answer_request(store::Workspace& workspace, const std::filesystem::path& profile,
                    std::string_view run_id, std::string_view request_id, Answer answer);

// Runs the tool server through which Claude Code asks for approval.
void serve_approvals(const std::filesystem::path& profile, std::string_view run_id);

}  // namespace tools
