#pragma once

#include <stop_token>
#include <string>

#include "store/profile.h"

// What a schedule's agent is told beside its task. Whatever comes from outside is marked as data. Each piece
// takes the workspace's lock for itself, and holds none while it waits for the network.
namespace automation {

// What has gone on in the workspace since then, the agent's own runs one by one.
std::string tell_activity(store::Profile& profile, std::int64_t since, const Json& agent);

std::string tell_news(const Json& schedule, const std::stop_token& stop);
std::string tell_tasks_and_calendar(store::Profile& profile, const Json& agent, const std::stop_token& stop);
std::string tell_ideas(store::Profile& profile, const std::stop_token& stop);

}  // namespace automation
