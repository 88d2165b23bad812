#pragma once

#include <stop_token>
#include <string>

#include "store/profile.h"

// Context that a scheduled run receives in addition to its task. Text from outside is marked as data. Each
// function locks the workspace itself and holds no lock while it waits for the network.
namespace automation {

// Summarizes the runs since `since`. Those of the agent and its projects are listed one by one, the others
// counted.
std::string describe_activity(store::Profile& profile, std::int64_t since, const Json& agent);

std::string describe_news(const Json& schedule, const std::stop_token& stop);
std::string describe_tasks_and_calendar(store::Profile& profile, const Json& agent,
                                        const std::stop_token& stop);
std::string describe_ideas(store::Profile& profile, const std::stop_token& stop);

}  // namespace automation
