#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "runs/preparation_steps.h"

namespace teams {

// Freezes what a team's agents are, may do and know, so that the person confirms exactly that.
class Members {
  public:
    Members(store::Connection& db, const std::filesystem::path& profile, std::string project,
            std::string objective)
        : db_(db), profile_(profile), project_(std::move(project)), objective_(std::move(objective)) {}

    // Fails with the sentence that says why the agent can't take part. A worker without an account uses the
    // lead's; `lead` is null for the lead itself.
    Json entry(const std::string& agent, const Json& lead);

  private:
    Json context_of(const store::Record& agent, const Json& account, const std::string& model);

    store::Connection& db_;
    const std::filesystem::path& profile_;
    std::string project_;
    std::string objective_;
    std::optional<std::string> shared_;  // context, read once for all
};

// A member with what the person has taken from its agent since then, never with more than was confirmed.
// `agent` is the record as it is now.
Json narrowed(Json member, const Json& agent);

}  // namespace teams
