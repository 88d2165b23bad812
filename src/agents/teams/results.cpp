#include "agents/teams/results.h"

#include <algorithm>

#include "agents/teams/record.h"
#include "base/text.h"
#include "store/task_members.h"

namespace teams {

namespace {

constexpr std::size_t max_characters = 8000;
constexpr std::int64_t max_bytes = 32'000;
constexpr std::size_t max_files = 80;
constexpr std::size_t max_pictures = 20;
constexpr std::size_t max_error_length = 600;
constexpr std::size_t max_check_output_length = 1500;

std::string_view truncate(std::string_view text, const Json& snapshot) {
    const std::int64_t limit = base::integer(snapshot, "maxWorkerOutputBytes", 8000);
    const auto bytes = static_cast<std::size_t>(std::clamp<std::int64_t>(limit, 0, max_bytes));
    return base::first_bytes(base::first_characters(text, max_characters), bytes);
}

// Returns the worker's answer. Some programs write remarks before the result; if the answer is too long,
// these are left out.
std::string output_of(const Json& task, const Json& snapshot, const std::vector<store::Record>& tasks) {
    const auto join_parts = [&](const char* member) {
        return runs::prepend_earlier_parts(task, runs::remove_markers(base::text(task, member)),
                                           task_finder(tasks));
    };
    if (!base::text_equals(task, "status", "completed")) return join_parts(store::task::partial_answer);
    std::string full_output = join_parts("output");
    if (truncate(full_output, snapshot).size() == full_output.size()) return full_output;
    return runs::remove_markers(runs::split_answer(task).text);
}

void add_paths(Json& paths, const Json& entries, std::size_t max_count) {
    for (const Json& entry : entries)
        if (paths.size() < max_count) add_once(paths, base::member(entry, "path"));
}

Json name_of(const Json& snapshot, const Json& id) {
    for (const Json& worker : base::array(snapshot, "workers"))
        if (agent_id(worker) == id) return base::member(base::member(worker, "agent"), "name");
    return nullptr;
}

}  // namespace

Json result_of(const Json& task, const Json& snapshot, const std::vector<store::Record>& tasks) {
    const std::string output = output_of(task, snapshot, tasks);
    const std::string_view truncated_output = truncate(output, snapshot);
    const bool failed = !base::text_equals(task, "status", "completed");
    const Json& agent = base::member(task, "agentId");
    Json result = {{"agentId", agent},
                   {"name", name_of(snapshot, agent)},
                   {"model", base::member(task, "model")},
                   {"taskId", base::member(task, "id")},
                   {"output", truncated_output},
                   {"truncated", truncated_output.size() < output.size()},
                   {"failed", failed},
                   {"files", Json::array()},
                   {"pictures", Json::array()}};
    const auto add_work_of = [&](const Json& turn) {
        add_paths(result["files"], base::array(turn, "changes"), max_files);
        add_paths(result["pictures"], base::array(turn, "generatedImages"), max_pictures);
    };
    for (const store::Record& turn : tasks) {
        if (base::member(*turn, "agentId") == agent && base::text_equals(*turn, "teamStage", stage::worker) &&
            base::member(*turn, "id") != base::member(task, "id"))
            add_work_of(*turn);
    }
    add_work_of(task);
    if (failed) result["error"] = base::first_characters(base::text(task, "error"), max_error_length);
    if (const Json& checks = base::member(task, "checks"); checks.is_object()) {
        result["check"] = {
            {"command", base::member(checks, "command")},
            {"passed", base::member(checks, "ok")},
            {"output", base::last_characters(base::text(checks, "output"), max_check_output_length)}};
    }
    return result;
}

runs::FindTask task_finder(const std::vector<store::Record>& tasks) {
    return [&tasks](std::string_view id) {
        const auto found = std::ranges::find_if(
            tasks, [&](const store::Record& task) { return base::text_equals(*task, "id", id); });
        return found == tasks.end() ? nullptr : *found;
    };
}

void add_result(Json& run, Json result) {
    Json& results = run["workerOutputs"];
    if (!results.is_array()) return;
    const auto earlier = std::ranges::find_if(results, [&](const Json& one) {
        return base::member(one, "agentId") == base::member(result, "agentId");
    });
    if (earlier == results.end()) {
        results.push_back(std::move(result));
    } else if (base::flag(result, "failed")) {
        (*earlier)["failed"] = true;
        (*earlier)["error"] = result["error"];
    } else {
        *earlier = std::move(result);
    }
}

bool has_truncated_result(const Json& run) {
    return std::ranges::any_of(base::array(run, "workerOutputs"),
                               [](const Json& result) { return base::flag(result, "truncated"); });
}

bool have_changed_files(const std::vector<store::Record>& tasks) {
    return std::ranges::any_of(tasks, [](const store::Record& task) {
        return base::text_equals(*task, "teamStage", stage::worker) && !base::array(*task, "changes").empty();
    });
}

}  // namespace teams
