#pragma once

#include <chrono>
#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "store/workspace.h"

// An agent that wants to act asks first. The asking side is a tool server that the agent program started, the
// answering side the app: they meet in small files, one folder for each run.
namespace tools {

// The folder of a run's requests. Fails with "Invalid run" for an id that could lead elsewhere.
std::filesystem::path approval_folder(const std::filesystem::path& profile, std::string_view run_id);

inline constexpr const char* declined = "The user declined this action in Tavrel";

// Asks the user and waits for the answer, for 30 minutes at most. Whatever goes wrong is a refusal that tells
// the agent why. `is_over` ends the wait when nobody listens any more.
Json ask_for_approval(
    const std::filesystem::path& folder, const Json& arguments,
    const std::function<bool()>& is_over = [] { return false; });

// When the run has ended: what it asked for may hold whole files.
void forget_requests(const std::filesystem::path& profile, std::string_view run_id);

std::vector<Json> waiting_requests(const std::filesystem::path& profile,
                                   std::string_view run_id);  // oldest first

struct Answer {
    bool allow = false;
    bool always = false;  // allow this tool for good, in this run and for this agent
};
void answer_request(store::Workspace& workspace, const std::filesystem::path& profile,
                    std::string_view run_id, std::string_view request_id, Answer answer);

// The tool server through which Claude Code asks.
void serve_approvals(const std::filesystem::path& profile, std::string_view run_id);

}  // namespace tools
