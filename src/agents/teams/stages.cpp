#include "agents/teams/stages.h"

#include <algorithm>

#include "agents/teams/lead_answers.h"
#include "agents/teams/member_prompts.h"
#include "agents/teams/options.h"
#include "agents/teams/record.h"
#include "agents/teams/results.h"
#include "base/failure.h"
#include "base/text.h"
#include "base/time.h"
#include "runs/continuation.h"
#include "runs/request_text.h"

namespace teams {

namespace {

constexpr std::size_t max_extra_runs = 6;

Step complete(Json run, std::string answer) {
    run["status"] = "completed";
    run["finalOutput"] = std::move(answer);
    run["finishedAt"] = base::now_seconds();
    return {std::move(run), std::nullopt};
}

Step next_lead_task(Json run, std::string_view stage, std::string prompt) {
    Json lead = lead_of(run);
    return {std::move(run), MemberTask{stage, std::move(lead), std::move(prompt)}};
}

Step next_worker(Json run) {
    const Json& index = element_or_null(base::member(run, "order"), number(run, "step"));
    if (!index.is_number_integer() || index < 0 || index >= workers_of(run).size())
        throw Failure{"Invalid team order"};
    const auto worker = index.get<std::size_t>();
    run["workerIndex"] = worker;
    Json member = workers_of(run)[worker];
    const std::size_t tool_groups = tools_of(run, stage::worker, member).groups.size();
    std::string prompt = worker_prompt(run, worker, tool_groups);
    return {std::move(run), MemberTask{stage::worker, std::move(member), std::move(prompt)}};
}

void add_tools(Json& run, std::string_view stage, const Json& member,
               std::initializer_list<const char*> groups) {
    // The member keeps its tools, even if the plan didn't specify them.
    Json tools = tools_of(run, stage, member).groups;
    for (const char* const group : groups)
        add_once(tools, group);
    Json& options = stage == stage::worker ? run["assignmentOptions"].at(number(run, "workerIndex"))
                                           : run["reviewOptions"];
    options["tools"] = std::move(tools);
}

// Returns another turn with the same assignment if the member asked for more tools or for another part.
std::optional<Step> continuation_task(const Json& current, const Json& task, std::string_view stage) {
    if (stage == stage::planning || number(current, "extraRuns") >= max_extra_runs) return std::nullopt;
    const auto requested = runs::read_any_continuation(task);
    if (!requested || requested->kind == runs::Continuation::plugin) return std::nullopt;
    std::string prompt{base::text(task, "prompt")};
    if (requested->kind == runs::Continuation::next_part) {
        const std::string_view output = base::text(task, "output");
        const auto next = runs::continuation_prompt(prompt, output);
        if (!next || runs::repeats_problem(prompt, output)) return std::nullopt;
        prompt = *next;
    }

    Json run = current;
    Json member =
        stage == stage::worker ? element_or_null(workers_of(run), number(run, "workerIndex")) : lead_of(run);
    switch (requested->kind) {
        case runs::Continuation::tools:
            add_tools(run, stage, member, {"files", "web", "attachments"});
            break;
        case runs::Continuation::browser:
            add_tools(run, stage, member, {"files", "browser"});
            break;
        default:
            add_tools(run, stage, member, {"browser"});
    }
    run["extraRuns"] = number(run, "extraRuns") + 1;
    return Step{std::move(run), MemberTask{stage, std::move(member), std::move(prompt),
                                           runs::earlier_parts_for_next(task, *requested)}};
}

Step retry_planning(Json run, const TeamContext& context, const char* reason) {
    if (base::flag(run, "planningRetried")) throw Failure{reason};
    run["planningRetried"] = true;
    std::string prompt = replanning_prompt(run["snapshot"], context.plugins, reason);
    return next_lead_task(std::move(run), stage::planning, std::move(prompt));
}

Step work_solo(Json run, const Json& plan) {
    run["alone"] = true;
    const std::string_view answer = base::trim(base::text(plan, "answer"));
    if (!answer.empty()) return complete(std::move(run), std::string{answer});
    run["reviewOptions"] = lead_options(plan);
    std::string prompt = solo_prompt(run["snapshot"]);
    return next_lead_task(std::move(run), stage::review, std::move(prompt));
}

Step after_planning(Json run, const Json& task, const TeamContext& context) {
    Plan plan;
    try {
        plan = read_plan(base::text(task, "output"), workers_of(run));
    } catch (const Failure& failure) {
        return retry_planning(std::move(run), context, failure.what());
    }
    if (plan.is_solo) return work_solo(std::move(run), plan.json);
    Json texts = std::vector<std::string>(workers_of(run).size());
    Json order = Json::array();
    for (const Assignment& assignment : plan.assignments) {
        texts[assignment.worker] = assignment.text;
        order.push_back(assignment.worker);
    }
    run["assignments"] = std::move(texts);
    run["assignmentOptions"] = worker_options(plan.json, workers_of(run));
    run["reviewOptions"] = lead_options(base::member(plan.json, "review"));
    run["order"] = std::move(order);
    run["step"] = 0U;
    return next_worker(std::move(run));
}

Step after_worker(Json run, const Json& task, const TeamContext& context) {
    add_result(run, result_of(task, run["snapshot"], context.tasks));
    const std::size_t next = number(run, "step") + 1;
    run["step"] = next;
    if (next < base::array(run, "order").size()) return next_worker(std::move(run));
    const bool files_changed = have_changed_files(context.tasks) || !base::array(task, "changes").empty();
    run["filesChanged"] = files_changed;
    std::string prompt = review_prompt(run, files_changed);
    return next_lead_task(std::move(run), stage::review, std::move(prompt));
}

// Sends results back to the workers for correction, in the same order as before.
Step return_results(Json run, std::vector<Assignment> returns) {
    const Json before = base::array(run, "order");
    std::ranges::stable_sort(returns, {}, [&](const Assignment& one) {
        return std::ranges::find(before, Json(one.worker)) - before.begin();
    });
    run["round"] = 1U;
    run["step"] = 0U;
    Json& notes = run["returns"] = Json::object();
    Json& order = run["order"] = Json::array();
    for (const Assignment& one : returns) {
        const Json& id = agent_id(workers_of(run)[one.worker]);
        notes[id.is_string() ? id.get<std::string>() : ""] = one.text;
        order.push_back(one.worker);
        // A worker without an assignment so far has no result to correct, so the note becomes its assignment.
        if (Json& assignment = run["assignments"][one.worker]; assignment == "") assignment = one.text;
    }
    return next_worker(std::move(run));
}

Step after_review(Json run, const Json& task, const TeamContext& context) {
    if (base::member(run, "round").is_null() && !base::flag(run, "alone")) {
        auto returns = read_returns(base::text(task, "output"), workers_of(run));
        if (!returns.empty()) return return_results(std::move(run), std::move(returns));
    }
    std::string answer =
        runs::prepend_earlier_parts(task, runs::remove_markers(remove_returns(runs::split_answer(task).text)),
                                    task_finder(context.tasks));
    if (has_truncated_result(run)) answer += "\n\n" + context.truncation_note;
    return complete(std::move(run), std::move(answer));
}

}  // namespace

bool can_continue(const Json& task) {
    if (base::text_equals(task, "status", "completed")) return true;
    return base::text_equals(task, "teamStage", stage::worker) && base::text_equals(task, "status", "failed");
}

MemberTask first_task(const Json& snapshot, std::string_view plugins) {
    return {stage::planning, base::member(snapshot, "lead"), planning_prompt(snapshot, plugins)};
}

Step next_step(Json run, const Json& task, const TeamContext& context) {
    const std::string_view stage = base::text(task, "teamStage");
    if (!can_continue(task)) throw Failure{"A team stage did not complete"};
    if (!base::member(base::member(run, "snapshot"), "workers").is_array())
        throw Failure{"Invalid team workers"};
    if (stage == stage::planning) return after_planning(std::move(run), task, context);
    if (stage != stage::worker && stage != stage::review) throw Failure{"Unknown team stage"};
    // Pass the constant, because `stage` points into the task and would become invalid.
    if (auto next = continuation_task(run, task, stage == stage::worker ? stage::worker : stage::review))
        return std::move(*next);
    if (stage == stage::worker) return after_worker(std::move(run), task, context);
    return after_review(std::move(run), task, context);
}

}  // namespace teams
