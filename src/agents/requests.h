#pragma once

#include <limits>
#include <span>
#include <string>
#include <vector>

#include "runs/after_run.h"

// Carries out what agents have requested with their tools (tools/agents) after their run has ended. Each
// request is carried out once, even if the app is killed in between.
namespace agents {

// An ended run while its requests are carried out, in one transaction and with the workspace locked.
struct EndedRun {
    store::Connection& db;
    const Json& task;
    std::string language;                                            // interface language
    std::string name;                                                // name of the agent
    Json changes = Json::object();                                   // members to set in the task's record
    std::vector<std::pair<std::string, std::string>> notifications;  // desktop notifications: title and text

    std::string_view agent() const { return base::text(task, "agentId"); }
    std::string_view project() const { return base::text(task, "projectId"); }
    void post_note(const char* text, const std::vector<std::string>& names);  // in the chat
};

// Handler for some kinds of requests. At most `max_count` of them are carried out per run. `handle` reports a
// failed request in the chat; if it throws, all requests of the run wait for the next start of the app.
struct RequestHandler {
    std::vector<std::string_view> kinds;
    std::size_t max_count;
    void (*handle)(EndedRun& run, const std::vector<Json>& requests);
};
inline constexpr std::size_t unlimited = std::numeric_limits<std::size_t>::max();

// Registers the handlers of all folders. Call once, before the first run.
void set_request_handlers(std::vector<RequestHandler> all);

// Handlers for the request kinds that belong to this folder.
void report_user_needed(EndedRun& run, const std::vector<Json>& requests);
void save_notes(EndedRun& run, const std::vector<Json>& requests);
void update_todos(EndedRun& run, const std::vector<Json>& requests);
void save_plans(EndedRun& run, const std::vector<Json>& requests);
void save_proposals(EndedRun& run, const std::vector<Json>& requests);

// Steps after a run: carry out the agent's requests, and answer the agent that asked for the run.
void handle_requests(runs::FinishedRun& run);
void answer_asking_agent(runs::FinishedRun& run);

// Returns work that completes the requests of runs from before this start of the app. The runs are determined
// right away.
std::function<void(const std::stop_token&)> finish_interrupted_requests(store::Profile& profile,
                                                                        runs::Queue& queue);

}  // namespace agents
