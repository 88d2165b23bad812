#include "agents/teams/stages.h"

#include <algorithm>

#include "agents/teams/answers.h"
#include "agents/teams/briefs.h"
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

constexpr std::size_t most_extra_runs = 6;

Step done(Json run, std::string answer) {
    run["status"] = "completed";
    run["finalOutput"] = std::move(answer);
    run["finishedAt"] = base::now_seconds();
    return {std::move(run), std::nullopt};
}

Step lead_goes_on(Json run, std::string_view stage, std::string prompt) {
    Json lead = lead_of(run);
    return {std::move(run), Turn{stage, std::move(lead), std::move(prompt)}};
}

Step next_worker(Json run) {
    const Json& index = at(base::member(run, "order"), number(run, "step"));
    if (!index.is_number_integer() || index < 0 || index >= workers_of(run).size())
        throw Failure{"Invalid team order"};
    const auto worker = index.get<std::size_t>();
    run["workerIndex"] = worker;
    Json member = workers_of(run)[worker];
    const std::size_t tool_groups = tools_of(run, stage::worker, member).groups.size();
    std::string prompt = worker_brief(run, worker, tool_groups);
    return {std::move(run), Turn{stage::worker, std::move(member), std::move(prompt)}};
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
std::optional<Step> same_again(const Json& current, const Json& task, std::string_view stage) {
    if (stage == stage::planning || number(current, "extraRuns") >= most_extra_runs) return std::nullopt;
    const auto wish = runs::read_wish(task);
    if (!wish || wish->kind == runs::FollowUp::plugin) return std::nullopt;
    std::string prompt{base::text(task, "prompt")};
    if (wish->kind == runs::FollowUp::go_on) {
        const std::string_view output = base::text(task, "output");
        const auto next = runs::continuation_prompt(prompt, output);
        if (!next || runs::reports_same_obstacle(prompt, output)) return std::nullopt;
        prompt = *next;
    }

    Json run = current;
    Json member = stage == stage::worker ? at(workers_of(run), number(run, "workerIndex")) : lead_of(run);
    switch (wish->kind) {
        case runs::FollowUp::tools:
            add_tools(run, stage, member, {"files", "web", "attachments"});
            break;
        case runs::FollowUp::browser:
            add_tools(run, stage, member, {"files", "browser"});
            break;
        default:
            add_tools(run, stage, member, {"browser"});
    }
    run["extraRuns"] = number(run, "extraRuns") + 1;
    return Step{std::move(run),
                Turn{stage, std::move(member), std::move(prompt), runs::parts_before_next(task, *wish)}};
}

Step plan_again(Json run, const Known& known, const char* reason) {
    if (base::flag(run, "planningRetried")) throw Failure{reason};
    run["planningRetried"] = true;
    std::string prompt = plan_again_brief(run["snapshot"], known.plugins, reason);
    return lead_goes_on(std::move(run), stage::planning, std::move(prompt));
}

Step go_alone(Json run, const Json& plan) {
    run["alone"] = true;
    const std::string_view answer = base::trim(base::text(plan, "answer"));
    if (!answer.empty()) return done(std::move(run), std::string{answer});
    run["reviewOptions"] = lead_options(plan);
    std::string prompt = alone_brief(run["snapshot"]);
    return lead_goes_on(std::move(run), stage::review, std::move(prompt));
}

Step after_planning(Json run, const Json& task, const Known& known) {
    Plan plan;
    try {
        plan = read_plan(base::text(task, "output"), workers_of(run));
    } catch (const Failure& failure) {
        return plan_again(std::move(run), known, failure.what());
    }
    if (plan.alone) return go_alone(std::move(run), plan.json);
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

Step after_worker(Json run, const Json& task, const Known& known) {
    add_result(run, result_of(task, run["snapshot"], known.tasks));
    const std::size_t next = number(run, "step") + 1;
    run["step"] = next;
    if (next < base::array(run, "order").size()) return next_worker(std::move(run));
    const bool files_changed = have_changed_files(known.tasks) || !base::array(task, "changes").empty();
    run["filesChanged"] = files_changed;
    std::string prompt = review_brief(run, files_changed);
    return lead_goes_on(std::move(run), stage::review, std::move(prompt));
}

// Sends results back to the workers for correction, in the same order as before.
Step hand_back(Json run, std::vector<Assignment> returns) {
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

Step after_review(Json run, const Json& task, const Known& known) {
    if (base::member(run, "round").is_null() && !base::flag(run, "alone")) {
        auto returns = read_returns(base::text(task, "output"), workers_of(run));
        if (!returns.empty()) return hand_back(std::move(run), std::move(returns));
    }
    std::string answer = runs::behind_earlier_parts(
        task, runs::without_marks(without_returns(runs::split_answer(task).text)), among(known.tasks));
    if (has_cut_result(run)) answer += "\n\n" + known.cut_results;
    return done(std::move(run), std::move(answer));
}

}  // namespace

bool can_follow(const Json& task) {
    if (base::is_text(task, "status", "completed")) return true;
    return base::is_text(task, "teamStage", stage::worker) && base::is_text(task, "status", "failed");
}

Turn first_turn(const Json& snapshot, std::string_view plugins) {
    return {stage::planning, base::member(snapshot, "lead"), plan_brief(snapshot, plugins)};
}

Step next_step(Json run, const Json& task, const Known& known) {
    const std::string_view stage = base::text(task, "teamStage");
    if (!can_follow(task)) throw Failure{"A team stage did not complete"};
    if (!base::member(base::member(run, "snapshot"), "workers").is_array())
        throw Failure{"Invalid team workers"};
    if (stage == stage::planning) return after_planning(std::move(run), task, known);
    if (stage != stage::worker && stage != stage::review) throw Failure{"Unknown team stage"};
    // Pass the constant, because `stage` points into the task and would become invalid.
    if (auto again = same_again(run, task, stage == stage::worker ? stage::worker : stage::review))
        return std::move(*again);
    if (stage == stage::worker) return after_worker(std::move(run), task, known);
    return after_review(std::move(run), task, known);
}

}  // namespace teams
