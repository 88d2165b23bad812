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
    // `routes` has the accounts and models that the person has chosen for this team alone, by agent; no model
    // is the account's default.
    Members(store::Connection& db, const std::filesystem::path& profile, std::string project,
            std::string objective, Json routes)
        : db_(db),
          profile_(profile),
          project_(std::move(project)),
          objective_(std::move(objective)),
          routes_(std::move(routes)) {}

    // Fails with the sentence that says why the agent can't take part. A worker without an account uses the
    // lead's; `lead` is null for the lead itself.
    Json entry(const std::string& agent, const Json& lead);

  private:
    store::Record find_agent(const std::string& id);
    Json context_of(const store::Record& agent, const Json& account, const std::string& model);

    store::Connection& db_;
    const std::filesystem::path& profile_;
    std::string project_;
    std::string objective_;
    Json routes_;
    std::optional<std::string> shared_;  // context, read once for all
};

// A member with what the person has taken from its agent since then, never with more than was confirmed.
// `agent` is the record as it is now.
Json narrowed(Json member, const Json& agent);

}  // namespace teams
