#pragma once

#include <string_view>
#include <unordered_map>
#include <vector>

#include "phone/views/records.h"
#include "phone/views/runs.h"

namespace phone {

// The work of all agents, from the cached figures of their runs. Reads only the records of shown runs.
class WorkOverview {
  public:
    WorkOverview(store::Workspace& workspace, RunCache& run_cache,
                 const store::CachedList<ShownAgent>& agents);

    std::string_view status_of(const ShownAgent& agent) const;
    Json chats() const;  // one for each agent that has worked, latest first

    Json approvals() const;
    Json running() const;
    Json activity() const;
    Json results(std::int64_t since) const;

    // Returns what is going on in a project: {agents, last, lastAt}.
    Json project_activity(const ShownProject& project) const;

  private:
    using Run = const RunCache::Run*;  // points into `all_`
    struct AgentRuns {
        Run latest = nullptr;
        Run waiting = nullptr;
        Run running = nullptr;
        bool has_queued = false;
    };
    AgentRuns runs_of(std::string_view agent) const;
    const ShownRun& load_run(Run run) const { return run_cache_.get(workspace_, *run); }
    template <class Show>
    Json list(std::string_view status, std::string_view or_status, Show&& show) const;

    store::Workspace& workspace_;
    RunCache& run_cache_;
    const store::CachedList<ShownAgent>& agents_;
    const accounts::AllRuns all_;
    std::vector<Run> runs_;     // newest record first
    std::vector<Run> by_time_;  // the same runs, latest first
    std::unordered_map<std::string_view, AgentRuns> by_agent_;
    std::unordered_map<std::string_view, std::int64_t> latest_of_project_;
};

}  // namespace phone
