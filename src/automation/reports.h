#pragma once

#include <string>
#include <string_view>

#include "accounts/run_figures.h"
#include "runs/after_run.h"

// Conversations for the reports of schedules. They are separate from the user's chats, so as not to fill
// them.
namespace automation {

// Returns the conversation for the schedule's next report: the last one, or a new one if the user has written
// there or the agent now uses another account or project. Read `runs` before locking the workspace.
std::string report_chat(store::Connection& db, const accounts::AllRuns& runs, const Json& schedule,
                        const Json& agent, const std::string& account);
std::string new_report_chat(store::Connection& db, const Json& schedule, const Json& agent,
                            const std::string& account);

// Returns the conversations with reports in which the user has written nothing.
std::vector<std::string> report_chats(store::Workspace& workspace);

// Returns the agent's newest chat that is neither for reports nor for messages from colleagues, empty if
// there is none.
std::string find_user_chat(store::Workspace& workspace, std::string_view agent);

// Whether the user was already notified of this failure today. If not, records that they were, unless the app
// is in use and shows no notifications. Without this, a lasting problem such as a used-up account would be
// reported at every check.
bool was_reported_today(store::Profile& profile, std::string_view schedule, std::string_view failure);

// Updates the schedule after one of its tasks has finished. Announces the report in the agent's own chat,
// unless a regular check found nothing new.
void record_report(runs::FinishedRun& finished);

}  // namespace automation
