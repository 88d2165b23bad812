#pragma once

#include <chrono>
#include <filesystem>
#include <stop_token>
#include <string_view>

#include "store/workspace.h"

namespace connections {

// Failure kind: the app has ended or the time is over, which says nothing about the GitHub account.
inline constexpr const char* no_response = "no-response";

// Read-only access to the user's GitHub account through the official program, which keeps the sign-in to
// itself. All requests of an object share its time limit.
class GitHub {
  public:
    explicit GitHub(const std::filesystem::path& profile, std::stop_token stop = {},
                    std::chrono::milliseconds timeout = std::chrono::seconds{35});

    // Returns the response for a path such as "user". An empty `program` means the one on the search path.
    Json run_github_cli_get(std::string_view program, const std::string& path) const;

    // Returns the user who is signed in: {id, login}.
    Json check_github_identity(std::string_view program) const;

  private:
    std::filesystem::path folder_;
    std::chrono::steady_clock::time_point deadline_;
    std::stop_token stop_;
};

// Returns the names of the most recently updated repositories.
Json list_repositories(const GitHub& github, std::string_view program);

// Returns the proposed connection for the user to confirm. Its `digest` covers all of it.
Json build_github_connect_preview(store::Workspace& workspace, const GitHub& github, const Json& payload);

}  // namespace connections
