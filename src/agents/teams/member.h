#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "runs/preparation_steps.h"

namespace teams {

// Creates snapshots of a team's agents, with their settings, rights and knowledge, for the user to confirm.
class MemberSnapshots {
  public:
    // `routes`: accounts and models that the user has chosen only for this team, by agent. An empty model is
    // the account's default.
    MemberSnapshots(store::Connection& db, const std::filesystem::path& profile, std::string project,
                    std::string objective, Json routes)
        : db_(db),
          profile_(profile),
          project_(std::move(project)),
          objective_(std::move(objective)),
          routes_(std::move(routes)) {}

    // Returns the snapshot of an agent. Fails with the reason if it can't take part. A worker without an
    // account uses the lead's; `lead` is null for the lead itself.
    Json create(const std::string& agent, const Json& lead);

  private:
    store::Record find_agent(const std::string& id);
    Json build_context(const store::Record& agent, const Json& account, const std::string& model);

    store::Connection& db_;
    const std::filesystem::path& profile_;
    std::string project_;
    std::string objective_;
    Json routes_;
    std::optional<std::string> shared_context_;  // context for all members, read once
};

// Returns the member without the rights, tools and programs that the user has since taken from its agent.
// Never adds any. `agent` is the current record.
Json restrict_to_current_rights(Json member, const Json& agent);

}  // namespace teams
