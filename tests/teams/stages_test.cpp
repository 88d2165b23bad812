#include "agents/teams/stages.h"

#include <gmock/gmock.h>

#include "agents/teams/record.h"
#include "base/failure.h"

using namespace teams;
using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

namespace {

Json member(const char* id, const char* permission = "read-only") {
    return {{"agent", {{"id", id}, {"name", id}, {"role", "helper"}}},
            {"permission", permission},
            {"account", {{"method", "claude-code"}}}};
}

// A team in which Ada leads Ben, Cyd and Dan.
Json team(Json more = Json::object()) {
    Json run = {{"id", "team-run:1"},
                {"status", "running"},
                {"taskIds", Json::array()},
                {"workerOutputs", Json::array()},
                {"snapshot",
                 {{"objective", "Plan a garden"},
                  {"maxWorkerOutputBytes", 32'000},
                  {"lead", member("ada", "work")},
                  {"workers", {member("ben", "work"), member("cyd"), member("dan")}}}}};
    run.merge_patch(more);
    return run;
}

Json assign(const std::vector<std::pair<const char*, Json>>& work) {
    Json assignments = Json::array();
    for (const auto& [agent, options] : work) {
        Json assignment = {{"agentId", agent}, {"task", std::string{"part of "} + agent}};
        if (options.is_object()) assignment.update(options);
        assignments.push_back(assignment);
    }
    return {{"assignments", assignments}};
}

std::string plan(const std::vector<std::pair<const char*, Json>>& work) {
    return "My plan: " + assign(work).dump() + " Good luck!";
}

std::string format_returns(const Json& returns) {
    return "```tavrel-returns\n" + returns.dump() + "\n```";
}

// A team whose tasks end as the test says.
class ScriptedTeam {
  public:
    explicit ScriptedTeam(Json run = team())
        : run_(std::move(run)), next_(first_task(run_["snapshot"], "")) {}

    // Ends the current task. Returns the next stage and its member, "done", or the error message.
    std::string answer(const std::string& output, const Json& more = Json::object()) {
        Json task = {{"id", std::to_string(tasks_.size())},
                     {"agentId", next_->member["agent"]["id"]},
                     {"teamStage", next_->stage},
                     {"prompt", next_->prompt},
                     {"status", "completed"},
                     {"quick", true},
                     {"agentBrowser", true},
                     {"output", output}};
        task.update(next_->more);
        task.update(more);
        tasks_.push_back(std::make_shared<const Json>(task));
        try {
            Step step = next_step(run_, task, {.tasks = tasks_, .truncation_note = "Some were cut."});
            run_ = std::move(step.run);
            next_ = std::move(step.next);
        } catch (const Failure& failure) {
            return failure.what();
        }
        if (!next_) return "done";
        return std::string{next_->stage} + " " + next_->member["agent"]["id"].get<std::string>();
    }
    const Json& run() const { return run_; }
    const std::string& prompt() const { return next_->prompt; }

  private:
    Json run_;
    std::optional<MemberTask> next_;
    std::vector<store::Record> tasks_;
};

TEST(TeamStages, LeadFromThePlanToTheAnswer) {
    ScriptedTeam work;
    EXPECT_EQ(work.answer(plan({{"dan", {}}, {"ben", {}}})), "worker dan");
    EXPECT_THAT(work.prompt(), AllOf(HasSubstr("led by ada, with ben (helper), cyd (helper)"),
                                     HasSubstr("part of dan"), Not(HasSubstr("Results of your colleagues"))));
    EXPECT_EQ(work.answer("Beds", {{"changes", {{{"path", "plan.txt"}}}}}), "worker ben");
    EXPECT_THAT(work.prompt(), HasSubstr("Results of your colleagues before you"));
    EXPECT_EQ(work.answer("", {{"status", "failed"}, {"partialOutput", "Half"}, {"error", "No water"}}),
              "review ada");
    EXPECT_THAT(work.prompt(), AllOf(HasSubstr("The workers changed files in this folder"),
                                     HasSubstr("A result marked failed"), HasSubstr("No water")));
    EXPECT_EQ(work.answer("Here it is\n[[tavrel:note]]"), "done");
    EXPECT_EQ(work.run()["status"], "completed");
    EXPECT_EQ(work.run()["finalOutput"], "Here it is");
    EXPECT_EQ(work.run()["assignments"], Json({"part of ben", "", "part of dan"}));
}

TEST(TeamStages, ReturnResultsForCorrectionOnceInTheSameOrder) {
    ScriptedTeam work;
    work.answer(plan({{"dan", {{"tools", {"web"}}}}, {"cyd", {{"after", false}}}, {"ben", {}}}));
    work.answer("Beds", {{"changes", {{{"path", "first.txt"}}}}});
    EXPECT_THAT(work.prompt(), Not(HasSubstr("Beds")));  // Cyd works independently, as the plan says
    work.answer("Paths");
    EXPECT_EQ(work.answer("Seeds"), "review ada");
    EXPECT_THAT(work.prompt(), HasSubstr("you can hand it back once"));
    const std::string returns = format_returns({{{"agentId", "cyd"}, {"note", "Too narrow"}},
                                                {{"agentId", "eve"}, {"note", "Who?"}},
                                                {{"agentId", "dan"}, {"note", " "}},
                                                {{"name", "dan"}, {"note", "Wrong side"}}});
    EXPECT_EQ(work.answer(returns), "worker dan");
    EXPECT_THAT(work.prompt(),
                AllOf(HasSubstr("The lead's notes: Wrong side"), HasSubstr("Your first result: \"Beds\""),
                      HasSubstr("with the tools you have")));
    EXPECT_EQ(work.answer("Better beds", {{"changes", {{{"path", "second.txt"}}}}}), "worker cyd");
    EXPECT_EQ(work.answer("", {{"status", "failed"}, {"error", "Tired"}}), "review ada");
    EXPECT_THAT(work.prompt(), AllOf(HasSubstr("This is the final check"), HasSubstr("Too narrow")));
    const Json& dan = work.run()["workerOutputs"][0];
    EXPECT_EQ(dan["output"], "Better beds");
    EXPECT_EQ(dan["files"], Json({"first.txt", "second.txt"}));
    const Json& cyd = work.run()["workerOutputs"][1];
    EXPECT_EQ(cyd["output"], "Paths");
    EXPECT_EQ(cyd["error"], "Tired");
    EXPECT_EQ(work.answer("Good.\n" + returns), "done");
    EXPECT_EQ(work.run()["finalOutput"], "Good.");
}

TEST(TeamStages, AssignWorkToAWorkerMissingInThePlan) {
    ScriptedTeam work;
    work.answer(plan({{"ben", {}}}));
    work.answer("Beds");
    EXPECT_EQ(work.answer(format_returns({{{"agentId", "dan"}, {"note", "Draw them"}}})), "worker dan");
    EXPECT_THAT(work.prompt(), HasSubstr("Your assignment: \"Draw them\""));
}

TEST(TeamStages, RetryAnInvalidPlanOnce) {
    const std::pair<std::string, std::string> cases[] = {
        {"I need [[tavrel:tools]]", "Lead did not return assignment JSON"},
        {"{\"assignments\":[", "Lead did not return valid assignment JSON. No workers started."},
        {"For the {garden} folder: {\"alone\":true}",
         "Lead did not return valid assignment JSON. No workers started."},
        {"{\"alone\":\"true\"}", "The lead assigned no work"},
        {plan({{"ben", {}}, {"ben", {}}}), "Unexpected or duplicate worker in lead plan"},
        {plan({{"eve", {}}}), "Unexpected or duplicate worker in lead plan"},
        {plan({{"ben", {{"task", " \n"}}}}), "Worker assignment must contain 1–12000 characters"},
    };
    for (const auto& [answer, reason] : cases) {
        ScriptedTeam work;
        EXPECT_EQ(work.answer(answer), "planning ada") << answer;
        EXPECT_THAT(work.prompt(), HasSubstr("could not be used (" + reason + ")"));
        EXPECT_EQ(work.answer(answer), reason);
    }
}

TEST(TeamStages, LetTheLeadWorkAlone) {
    ScriptedTeam ready;
    EXPECT_EQ(ready.answer(R"({"alone":true,"answer":" Water them. "})"), "done");
    EXPECT_EQ(ready.run()["finalOutput"], "Water them.");

    ScriptedTeam works;
    EXPECT_EQ(works.answer(R"({"alone":true,"tools":["web"]})"), "review ada");
    EXPECT_THAT(works.prompt(), HasSubstr("Do the whole task now"));
    EXPECT_EQ(works.answer("Half.\n[[tavrel:continue]]"), "review ada");
    EXPECT_EQ(works.answer("Done.\n" + format_returns({{{"agentId", "ben"}, {"note", "You do it"}}})),
              "done");
    EXPECT_EQ(works.run()["finalOutput"], "Half.\n\nDone.");
}

TEST(TeamStages, ContinueMembersUpToSixTimes) {
    ScriptedTeam work;
    work.answer(plan({{"ben", {}}, {"cyd", {{"tools", {"web"}}}}}));
    const std::string first = work.prompt();
    EXPECT_EQ(work.answer("Looking it up\n[[tavrel:continue]]"), "worker ben");
    EXPECT_THAT(work.prompt(), testing::StartsWith("[Continuation 1]"));
    // The member keeps access to the user's files, although the plan did not name them.
    EXPECT_EQ(work.run()["assignmentOptions"][0]["tools"], Json({"files", "web", "attachments", "browser"}));
    EXPECT_EQ(work.answer("Beds"), "worker cyd");
    EXPECT_EQ(work.run()["workerOutputs"][0]["output"], "Looking it up\n\nBeds");
    for (int i = 1; i < 6; ++i)
        EXPECT_EQ(work.answer("[[tavrel:tools]]"), "worker cyd") << i;
    EXPECT_EQ(work.run()["assignmentOptions"][1]["tools"], Json({"web", "files", "attachments"}));
    EXPECT_EQ(work.answer("[[tavrel:tools]]"), "review ada");
    EXPECT_EQ(work.run()["extraRuns"], 6);
}

TEST(TeamStages, FailIfTheLeadFails) {
    const Json ends[] = {{{"status", "failed"}}, {{"status", "cancelled"}}};
    for (const Json& end : ends) {
        EXPECT_EQ(ScriptedTeam{}.answer("{}", end), "A team stage did not complete");
        ScriptedTeam review;
        review.answer(plan({{"ben", {}}}));
        review.answer("Beds");
        EXPECT_EQ(review.answer("", end), "A team stage did not complete");
    }
    ScriptedTeam worker;
    worker.answer(plan({{"ben", {}}}));
    EXPECT_EQ(worker.answer("", {{"status", "cancelled"}}), "A team stage did not complete");
}

// If an answer with all its steps is too long, only the result at its end is passed on.
TEST(TeamStages, PassOnOnlyTheResultOfALongAnswer) {
    const std::string steps(9000, '.');
    const std::string result(300, '!');
    ScriptedTeam work;
    work.answer(plan({{"ben", {}}, {"cyd", {}}}));
    work.answer(steps + "\n" + result, {{"finalOutput", result}});
    work.answer(steps);
    EXPECT_EQ(work.run()["workerOutputs"][0]["output"], result);
    EXPECT_EQ(work.run()["workerOutputs"][1]["output"], std::string(8000, '.'));
    EXPECT_EQ(work.run()["workerOutputs"][1]["truncated"], true);
    work.answer("Good");
    EXPECT_EQ(work.run()["finalOutput"], "Good\n\nSome were cut.");
}

}  // namespace
