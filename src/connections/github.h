#pragma once

#include <chrono>
#include <filesystem>
#include <stop_token>
#include <string_view>

#include "store/workspace.h"

namespace connections {

// The kind of a failure: the app ended or the time was over, which says nothing about GitHub.
inline constexpr const char* not_heard = "not-heard";

// The person's GitHub through the official program that they have signed in. It keeps its sign-in to itself,
// and is asked to read, nothing else. All that one of these objects asks has to be answered within its time.
class GitHub {
  public:
    explicit GitHub(const std::filesystem::path& profile, std::stop_token stop = {},
                    std::chrono::milliseconds time = std::chrono::seconds{35});

    // What `path` of its interface says ("user"). Without a program the one on the search path is asked.
    Json run_github_cli_get(std::string_view program, const std::string& path) const;

    // Who is signed in: {id, login}.
    Json check_github_identity(std::string_view program) const;

  private:
    std::filesystem::path folder_;
    std::chrono::steady_clock::time_point end_;
    std::stop_token stop_;
};

// The names of the repositories that changed last.
Json list_repositories(const GitHub& github, std::string_view program);

// What a connection would be, for the person to look at. Its `digest` stands for all of it.
Json build_github_connect_preview(store::Workspace& workspace, const GitHub& github, const Json& payload);

}  // namespace connections
