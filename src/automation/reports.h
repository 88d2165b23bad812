#pragma once

#include <string>
#include <string_view>

#include "accounts/run_figures.h"
#include "runs/after_run.h"

// Reports of schedules have conversations of their own, so that they don't fill the person's chats.
namespace automation {

// Where the schedule's next report goes: where the last one went, unless the person writes there or the agent
// has moved to another account or project; else to a new conversation. `runs` were read before the lock.
std::string report_chat(store::Connection& db, const accounts::AllRuns& runs, const Json& schedule,
                        const Json& agent, const std::string& account);
std::string new_report_chat(store::Connection& db, const Json& schedule, const Json& agent,
                            const std::string& account);

// The conversations with reports in which the person has written nothing.
std::vector<std::string> report_chats(store::Workspace& workspace);

// The agent's newest chat that is not for reports; empty when there is none.
std::string own_chat(store::Workspace& workspace, std::string_view agent);

// Whether the person has heard of this failure today; if not, they do now. What keeps an agent from its work,
// such as a used-up account, does so at every check.
bool is_told_today(store::Profile& profile, std::string_view schedule, std::string_view failure);

// What a schedule's finished task means for it: there is a report, of which the agent's own chat tells, or a
// regular check has found nothing new.
void note_report(runs::Finished& finished);

}  // namespace automation
