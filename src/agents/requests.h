#pragma once

#include <limits>
#include <span>
#include <string>
#include <vector>

#include "runs/after_run.h"

// What agents ask for with their tools (tools/agents) is carried out when their run has ended: each request
// once, also when the app was killed in between.
namespace agents {

// A run that has ended, while the workspace is locked for what its agent asked for. All of that is stored
// together or not at all.
struct EndedRun {
    store::Connection& db;
    const Json& task;
    std::string language;                                   // of the interface
    std::string name;                                       // of the agent
    Json changes = Json::object();                          // members that the task's record gets
    std::vector<std::pair<std::string, std::string>> news;  // for the desktop: a title and what follows

    std::string_view agent() const { return base::text(task, "agentId"); }
    std::string_view project() const { return base::text(task, "projectId"); }
    void tell(const char* text, const std::vector<std::string>& names);  // in the chat
};

// Requests of some kinds, and what carries them out. `most` of them count in one run; a failure of one is
// told in the chat, and one that is thrown lets all wait for the app's next start.
struct RequestKind {
    std::vector<std::string_view> names;
    std::size_t most;
    void (*carry_out)(EndedRun& run, const std::vector<Json>& requests);
};
inline constexpr std::size_t any_number = std::numeric_limits<std::size_t>::max();

// What every room carries out. Handed over once, before the first run.
void set_request_kinds(std::vector<RequestKind> kinds);

// What this room carries out.
void take_need_of_person(EndedRun& run, const std::vector<Json>& requests);
void keep_notes(EndedRun& run, const std::vector<Json>& requests);
void update_todos(EndedRun& run, const std::vector<Json>& requests);
void save_plans(EndedRun& run, const std::vector<Json>& requests);
void keep_proposals(EndedRun& run, const std::vector<Json>& requests);

// Steps after a run: what its agent asked for, and its answer to the agent that had asked for the run.
void carry_out_requests(runs::Finished& run);
void answer_asking_agent(runs::Finished& run);

// The same for runs that ended with the app. Finds them at once, and gives what does the work.
std::function<void(const std::stop_token&)> requests_left(store::Profile& profile, runs::Queue& queue);

}  // namespace agents
