#include <atomic>
#include <deque>
#include <gmock/gmock.h>

#include "agents/teams/start.h"
#include "base/files.h"
#include "base/text.h"
#include "providers/turn.h"
#include "runs/decision.h"
#include "runs/finish.h"
#include "runs/new_run.h"
#include "runs/task_execution.h"
#include "runs/test_profile.h"
#include "standins/agent.h"
#include "store/chats/conversations.h"
#include "store/chats/messages.h"
#include "store/failure_of.h"
#include "store/records.h"
#include "wait_until.h"

using store::Table;
using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

namespace {

const char* const beds_for_ben = R"({"assignments":[{"agentId":"ben","task":"Beds"}]})";

// Ada, Ben and Cyd, who take the next of the scripted answers. With an empty one, a member works until it is
// stopped.
class Teams : public testing::Test {
  protected:
    Teams() {
        const auto db = test.lock();
        for (const char* const id : {"own", "spare"}) {
            store::save_record(*db, Table::accounts,
                               {{"id", id},
                                {"alias", id},
                                {"provider", "anthropic"},
                                {"method", "claude-code"},
                                {"status", "connected"}});
        }
        for (const char* const id : {"ada", "ben", "cyd"})
            store::save_record(*db, Table::agents, agent(id));
        chat = store::create_conversation(*db, "own", "", "ada");
        store::append_message(*db, chat, "user", "We have a garden", Json::object());
    }
    static Json agent(const char* id) {
        return {{"id", id}, {"name", id}, {"role", "helper"}, {"accountId", "own"}, {"model", "opus"}};
    }
    void save(Table table, const Json& record) { store::save_record(*test.lock(), table, record); }
    Json load(Table table, std::string_view id) {
        const store::Record record = store::load_record(*test.lock(), table, id);
        return record ? *record : Json();
    }

    Json request(const Json& more = Json::object()) const {
        Json team_request = {{"objective", "Plan the beds"},
                             {"projectId", ""},
                             {"leadAgentId", "ada"},
                             {"workerAgentIds", {"ben", "cyd"}},
                             {"conversationId", chat}};
        team_request.update(more);
        return team_request;
    }
    Json confirmed(const Json& more = Json::object()) {
        Json team_request = request(more);
        team_request["digest"] = teams::preview(test.profile, team_request)["digest"];
        team_request["confirmed"] = true;
        return team_request;
    }
    Json start(const Json& more = Json::object()) {
        return teams::start(test.profile, queue, confirmed(more));
    }
    Json wait_for(const Json& run, std::string_view status) {
        Json now;
        wait_until(
            [&] {
                now = load(Table::settings, run["id"].get<std::string>());
                return base::text_equals(now, "status", status);
            },
            "another status of the team");
        return now;
    }
    void wait_for_stage(const Json& run, std::string_view stage) {
        wait_until(
            [&] {
                const Json now = load(Table::settings, run["id"].get<std::string>());
                return now["stage"] == stage &&
                       test.active.contains("run:" + now["activeTaskId"].get<std::string>());
            },
            "a team's stage");
    }
    std::vector<std::string> messages() {
        std::vector<std::string> texts;
        const Json loaded = store::load_messages(*test.lock(), chat);
        for (const Json& message : loaded["messages"])
            texts.emplace_back(base::text(message, "text"));
        return texts;
    }
    void set_answers(std::deque<std::string> all) {
        const std::lock_guard lock{mutex};
        scripted_answers = std::move(all);
    }

    providers::Turn run_turn(providers::Run& run) {
        std::string answer;
        {
            const std::lock_guard lock{mutex};
            if (!scripted_answers.empty()) {
                answer = scripted_answers.front();
                scripted_answers.pop_front();
            }
        }
        if (answer.empty()) {
            wait_until([&] { return run.is_stopped(); }, "a stop");
            throw Failure{"Stopped"};
        }
        if (answer == answer_of_program) return providers::run_turn(run);
        if (answer.starts_with(delayed)) {
            wait_until([&] { return may_answer.load(); }, "the permission to answer");
            answer.erase(0, delayed.size());
        }
        if (answer == "fail") throw Failure{"You hit your limit"};
        run.add_answer(answer);
        return {answer, Json::object()};
    }

    const std::string delayed = "later ";
    const std::string answer_of_program = "what the account's program says";
    std::atomic<bool> may_answer = false;
    TestProfile test;
    std::string chat;
    std::mutex mutex;
    std::deque<std::string> scripted_answers;
    runs::Queue queue{test.profile, [this](Json task, store::ActiveWork::Entry work) {
                          const runs::ExecutionOptions options{
                              .run_turn = [this](providers::Run& run) { return run_turn(run); },
                              .open_approvals = {},
                              .wait_unit = std::chrono::milliseconds{1}};
                          runs::execute_task(test.profile, queue, options, std::move(task), std::move(work));
                      }};
};

TEST_F(Teams, PostTheirAnswerInTheOriginalChat) {
    set_answers({beds_for_ben, "North and south", "Two beds"});
    const Json run = wait_for(start(), "completed");
    wait_until([&] { return messages().size() == 3; }, "the answer");
    EXPECT_THAT(messages(), ElementsAre("We have a garden", "Plan the beds", "Two beds"));
    const Json answer = store::load_messages(*test.lock(), chat)["messages"][2];
    EXPECT_EQ(answer["metadata"]["teamRunId"], run["id"]);
    EXPECT_EQ(answer["metadata"]["teamCheck"], (Json{{"by", "ada"}, {"files", false}, {"results", 1}}));

    ASSERT_EQ(run["taskIds"].size(), 3u);
    const Json planning = load(Table::tasks, run["taskIds"][0].get<std::string>());
    EXPECT_THAT(base::text(planning, "prompt"), HasSubstr("User: We have a garden"));
    EXPECT_EQ(planning["quick"], true);
    const std::string hidden{base::text(planning, "conversationId")};
    EXPECT_TRUE(store::is_hidden(*store::load_header(*test.lock(), hidden)));
    EXPECT_EQ(load(Table::approvals, base::text(planning, "id"))["scopeDigest"], run["snapshot"]["digest"]);
    // Notes and notifications contain the user's request, not the texts for the members.
    wait_until([&] { return !test.desktop.notifications().empty(); }, "the notification");
    EXPECT_THAT(test.desktop.notifications(), ElementsAre("ada finished the task: Plan the beds"));
    const auto remembered = [&](std::size_t task) {
        return std::string{
            base::text(load(Table::memory, "auto-" + run["taskIds"][task].get<std::string>()), "text")};
    };
    EXPECT_EQ(remembered(0), "") << "the lead's plan is only read by the program";
    EXPECT_THAT(remembered(1), HasSubstr("asked: Plan the beds | answered: North and south"));
    EXPECT_THAT(remembered(2), HasSubstr("asked: Plan the beds | answered: Two beds"));
}

// An ACP program can't be forced to answer without tools, but it can be kept from changing anything.
TEST_F(Teams, PlanWithoutFileAccessWithAnyProgram) {
    save(Table::accounts, {{"id", "own"}, {"method", "acp"}, {"status", "connected"}});
    Json ada = agent("ada");
    ada["permission"] = "full";
    save(Table::agents, ada);
    const Json run = start();
    const Json planning = load(Table::tasks, run["activeTaskId"].get<std::string>());
    EXPECT_FALSE(planning.contains("quick"));
    EXPECT_EQ(planning["executionMode"], "chat");
    EXPECT_FALSE(planning.contains("access"));
    EXPECT_THAT(planning["requestMessages"][0]["content"].get<std::string>(), Not(HasSubstr("NO tools")));
}

TEST_F(Teams, ReceiveOnlyTheConfirmedContext) {
    const auto note = [&](const char* id, const char* text) {
        save(Table::memory, {{"id", id}, {"text", text}, {"scope", "shared"}});
    };
    note("first", "Tulips are toxic to cats");
    set_answers({delayed + beds_for_ben});
    const Json run = start();
    note("second", "The fence is new");
    may_answer = true;
    wait_for_stage(run, "worker");
    const std::string id = load(Table::settings, run["id"].get<std::string>())["activeTaskId"];
    EXPECT_THAT(load(Table::tasks, id)["requestMessages"][0]["content"].get<std::string>(),
                AllOf(HasSubstr("Tulips"), Not(HasSubstr("fence"))));
}

TEST_F(Teams, StartOnlyIfNothingHasChangedSinceThePreview) {
    const auto error = [&](const Json& team_request) {
        return failure_of([&] { teams::start(test.profile, queue, team_request); });
    };
    Json team_request = confirmed();
    team_request["confirmed"] = "true";
    EXPECT_EQ(error(team_request), "Confirm the bounded team scope and cross-account context sharing first");
    team_request = confirmed();
    save(Table::accounts, [&] {
        Json account = load(Table::accounts, "own");
        account["diagnostics"] = "Fine";  // doesn't affect what the account connects to
        return account;
    }());
    EXPECT_EQ(teams::preview(test.profile, team_request)["digest"], team_request["digest"]);
    save(Table::agents, [&] {
        Json ben = agent("ben");
        ben["permission"] = "full";
        return ben;
    }());
    EXPECT_EQ(error(team_request), "Team scope changed; preview it again before confirming");
    save(Table::agents, agent("ben"));
    store::append_message(*test.lock(), chat, "user", "It is small", Json::object());
    EXPECT_EQ(error(team_request), "Team scope changed; preview it again before confirming");
    EXPECT_TRUE(store::find_ids(*test.lock(), Table::tasks, {}).empty());
}

// The first preview creates the folder in which the team will work.
TEST_F(Teams, StartInAProjectWithoutAWorkFolder) {
    Json ben = agent("ben");
    ben["permission"] = "work";
    save(Table::agents, ben);
    EXPECT_EQ(start()["status"], "running");
}

TEST_F(Teams, ReceiveTheContactsNamedInTheirObjective) {
    const Json karel{{"name", "Karel Novotný"}, {"addressAs", "Karle"}};
    save(Table::settings, {{"id", "business-contacts"}, {"items", Json::array({karel})}});
    const Json run =
        load(Table::settings, start({{"objective", "Write to Novotný"}})["id"].get<std::string>());
    for (const Json& member : {run["snapshot"]["lead"], run["snapshot"]["workers"][1]})
        EXPECT_THAT(base::text(member, "projectContext"), HasSubstr("how to write to them: Karle"));
}

TEST_F(Teams, RejectInvalidMembers) {
    save(Table::agents, {{"id", "new"}, {"name", "Eve"}});
    save(Table::accounts,
         {{"id", "local"}, {"alias", "Local"}, {"method", "ollama"}, {"status", "connected"}});
    save(Table::agents, {{"id", "small"}, {"name", "Sam"}, {"accountId", "local"}, {"model", "x"}});
    save(Table::agents, {{"id", "other"}, {"name", "Olga"}, {"accountId", "spare"}});
    const std::pair<Json, std::string> cases[] = {
        {{{"objective", " \n"}}, "Team objective needs 1–8000 characters"},
        {{{"projectId", "none"}}, "Choose an existing project"},
        {{{"leadAgentId", nullptr}}, "Choose a lead agent"},
        {{{"workerAgentIds", Json::array()}}, "Choose 1–3 workers"},
        {{{"workerAgentIds", {"ben", "ben"}}}, "Lead and workers must be distinct named agents"},
        {{{"workerAgentIds", {"ZOZEVA"}}}, "Zozeva and OVRELA are outside this team workflow"},
        {{{"workerAgentIds", {"gone"}}}, "Choose an existing agent"},
        {{{"leadAgentId", "new"}},
         "Eve nemá v nastavení vybraný účet. Nastav mu účet a model, pak tým spusť znovu."},
        {{{"workerAgentIds", {"other"}}},
         "Olga nemá v nastavení vybraný model. Nastav mu model, pak tým spusť znovu."},
        {{{"workerAgentIds", {"small"}}},
         "Sam má nastavený účet Local, který není připojený Codex, Claude ani agent přes ACP. Vyber mu v "
         "chatu nebo v nastavení připojený účet, pak tým spusť znovu."},
        {{{"workerAgentIds", {"new"}}}, ""},  // uses the lead's account and model
    };
    for (const auto& [more, error] : cases)
        EXPECT_EQ(failure_of([&] { teams::preview(test.profile, request(more)); }), error) << more;
}

TEST_F(Teams, UseAccountsChosenOnlyForTheTeam) {
    save(Table::agents, {{"id", "new"}, {"name", "Eve"}});
    for (const char* const model : {"opus", ""}) {
        const Json route{{"accountId", "own"}, {"model", model}};
        const Json preview =
            teams::preview(test.profile, request({{"leadAgentId", "new"}, {"routes", {{"new", route}}}}));
        EXPECT_EQ(preview["lead"]["account"]["id"], "own");
        EXPECT_EQ(preview["lead"]["model"], model);
    }
    EXPECT_FALSE(load(Table::agents, "new").contains("accountId"));
}

TEST_F(Teams, CannotShareAgentsOrProjects) {
    save(Table::projects, {{"id", "garden"}, {"name", "Garden"}});
    const Json first = start();
    EXPECT_THAT(failure_of([&] { start(); }), StartsWith("Tým v tomto projektu ještě pracuje"));
    EXPECT_THAT(failure_of([&] {
                    start({{"projectId", "garden"}});
                }),
                StartsWith("Někdo z tohoto týmu ještě pracuje v jiném týmu"));
    teams::cancel(test.profile, queue, first);
    start();
}

TEST_F(Teams, PassAttachedPhotosToMembersWithMarketingTools) {
    save(Table::projects, {{"id", "garden"}, {"name", "Garden"}});
    Json ben = agent("ben");
    ben["promotionKit"] = true;
    save(Table::agents, ben);
    const TestFolder photos;
    base::write_file(photos.path / "bed.jpg", "tulips");
    set_answers({R"({"assignments":[{"agentId":"ben","task":"A post","tools":["marketing"]},)"
                 R"({"agentId":"cyd","task":"A text","tools":["web"]}]})",
                 "A picture", "A text", "Both"});
    const Json run =
        wait_for(start({{"projectId", "garden"}, {"attachments", {photos.path / "bed.jpg"}}}), "completed");
    ASSERT_EQ(run["mediaChatAssets"].size(), 1u);
    std::vector<Json> media;
    for (const std::string& task : base::texts(run, "taskIds"))
        media.push_back(base::member(load(Table::tasks, task), "mediaChatAssets"));
    EXPECT_THAT(media, ElementsAre(nullptr, run["mediaChatAssets"], nullptr, run["mediaChatAssets"]));
}

TEST_F(Teams, StopAllTasksWhenCanceled) {
    set_answers({beds_for_ben});
    const Json run = start();
    wait_for_stage(run, "worker");
    EXPECT_EQ(teams::cancel(test.profile, queue, run)["status"], "cancelled");
    EXPECT_EQ(failure_of([&] { teams::cancel(test.profile, queue, run); }), "Team is no longer running");
    wait_until([&] { return test.active.keys("run:").empty(); }, "the end of the work");
    const Json ended = load(Table::settings, run["id"].get<std::string>());
    EXPECT_EQ(ended["taskIds"].size(), 2u);
    const Json task = load(Table::tasks, ended["activeTaskId"].get<std::string>());
    EXPECT_EQ(task["stoppedBy"], "team");
    EXPECT_EQ(messages().size(), 2u);
}

TEST_F(Teams, DoNotBlockTheChatForTheUser) {
    set_answers({beds_for_ben, delayed + "North and south", "They are at it", "Two beds"});
    const Json run = start();
    wait_for_stage(run, "worker");
    const auto is_at_work = [&] {
        const std::lock_guard lock{mutex};
        return scripted_answers.size() == 2;
    };
    wait_until(is_at_work, "the worker's turn");
    runs::NewRun message{.request = {.conversation = chat,
                                     .account = "own",
                                     .agent = "ada",
                                     .model = "opus",
                                     .prompt = "How is it going?",
                                     .include_context = true}};
    const Json task = runs::create_run(test.profile, queue, message);
    runs::decide(test.profile, queue, base::text(task, "id"), true);
    wait_until([&] { return messages().back() == "They are at it"; }, "the answer of the lead");
    may_answer = true;
    wait_for(run, "completed");
    EXPECT_THAT(messages(), ElementsAre("We have a garden", "Plan the beds", "They are at it", "Two beds"));
}

// The lead is busy with other work, so its task is queued. Cancelling that task must end the team.
TEST_F(Teams, StopIfAQueuedTaskIsCanceled) {
    save(Table::tasks, {{"id", "other"},
                        {"agentId", "ada"},
                        {"status", "queued"},
                        {"createdAt", 1},
                        {"logs", Json::array()}});
    queue.start_next();
    wait_until([&] { return test.active.contains("run:other"); }, "other work");
    const Json run = start();
    const std::string task = run["activeTaskId"];
    ASSERT_EQ(load(Table::tasks, task)["status"], "queued");
    runs::cancel(test.profile, queue, task, "user");
    EXPECT_EQ(wait_for(run, "blocked")["error"], "A team stage did not complete");
    EXPECT_THAT(messages().back(), StartsWith("The team stopped: "));

    const Json next = start();
    teams::cancel(test.profile, queue, next);
    EXPECT_EQ(load(Table::tasks, next["activeTaskId"].get<std::string>())["status"], "cancelled")
        << "otherwise the task would start when its agent is free";
}

TEST_F(Teams, StopIfAnAnswerCannotBeSaved) {
    test.lock()->run_script("ALTER TABLE model_usage RENAME TO away;");
    set_answers({beds_for_ben});
    wait_for(start(), "blocked");
    const Json last_message = store::load_messages(*test.lock(), chat)["messages"].back();
    EXPECT_EQ(last_message["metadata"]["failure"], runs::save_failed_message)
        << "the page translates this message";
    EXPECT_EQ(last_message["text"], std::string{"The team stopped: "} + runs::save_failed_message);
}

TEST_F(Teams, PostUncheckedResultsIfTheLeadDoesNotAnswer) {
    set_answers({beds_for_ben, "North and south", "```tavrel-returns\n[{\"agentId\":\"eve\"}]\n```"});
    wait_for(start(), "completed");
    wait_until([&] { return messages().size() == 3; }, "the answer");
    EXPECT_THAT(messages().back(),
                AllOf(HasSubstr("not checked by the lead"), HasSubstr("**ben**\n\nNorth and south")));

    set_answers({beds_for_ben, "North and south", "fail"});
    wait_for(start(), "blocked");
    wait_until([&] { return messages().size() == 5; }, "the answer");
    EXPECT_THAT(messages().back(), AllOf(StartsWith("The team stopped: "), HasSubstr("(You hit your limit)"),
                                         HasSubstr("**ben**\n\nNorth and south")));
}

TEST_F(Teams, PostUncheckedResultsIfTheNextMemberIsDeleted) {
    set_answers({beds_for_ben, delayed + "North and south"});
    const Json run = start();
    wait_for_stage(run, "worker");
    store::delete_record(*test.lock(), Table::agents, "ada");
    may_answer = true;
    EXPECT_EQ(wait_for(run, "blocked")["error"], "The agent no longer exists");
    EXPECT_THAT(messages().back(), HasSubstr("**ben**\n\nNorth and south"));
}

// A worker's failure doesn't stop a team, so it must not be named as the reason.
TEST_F(Teams, ReportWhyTheyStoppedInsteadOfAWorkersFailure) {
    set_answers({beds_for_ben, delayed + "fail"});
    const Json run = start();
    wait_for_stage(run, "worker");
    store::delete_record(*test.lock(), Table::agents, "ada");
    may_answer = true;
    wait_for(run, "blocked");
    EXPECT_THAT(messages().back(), StartsWith("The team stopped: The agent no longer exists"));
}

TEST_F(Teams, NeverReceiveMoreRightsThanConfirmed) {
    const TestFolder garden;
    save(Table::projects, {{"id", "garden"}, {"name", "Garden"}, {"folder", garden.path.string()}});
    Json ben = agent("ben");
    ben.update({{"permission", "full"},
                {"tools", {{"web", false}}},
                {"isolated", true},
                {"allowedCommands", {"make", "node"}}});
    save(Table::agents, ben);
    set_answers({delayed + beds_for_ben});
    const Json run = start({{"projectId", "garden"}});
    ben.update({{"permission", "ask"},
                {"tools", {{"web", true}, {"shell", false}}},
                {"allowedCommands", {"node", "python3"}}});
    save(Table::agents, ben);
    may_answer = true;
    wait_for_stage(run, "worker");
    const std::string task = load(Table::settings, run["id"].get<std::string>())["activeTaskId"];
    const Json work = load(Table::tasks, task);
    EXPECT_EQ(work["access"], "ask");
    EXPECT_EQ(work["toolsOff"], Json({"web", "shell"}));
    EXPECT_EQ(work["allowedCommands"], Json({"node"}));
    EXPECT_EQ(work["workingFolderCanonical"], garden.path.string());  // the other members work there, too
    EXPECT_FALSE(base::flag(work, "isolated"));
}

// Applies to members that may change files, at work and in review. Others read only with the app's tools.
TEST_F(Teams, ObserveTheProjectsDenyRules) {
    const TestFolder garden;
    std::filesystem::create_directories(garden.path / ".claude");
    const Json rules{{"deny", {"Read(./.env)"}}};
    base::write_file(garden.path / ".claude" / "settings.json",
                     base::serialize_json({{"permissions", rules}}));
    save(Table::projects, {{"id", "garden"}, {"name", "Garden"}, {"folder", garden.path.string()}});
    AgentStandIn claude{test.folder.path / "bin", "claude"};
    const auto transcripts = platform::executable_path().parent_path() / "standins" / "claude";
    claude.set_script("read\nplay " + (transcripts / "answer.jsonl").string() +
                      "\n[--help]\nprint --exclude-dynamic-system-prompt-sections\n");
    Json account = load(Table::accounts, "own");
    account.update({{"profile", "own"}, {"executable", claude.program().string()}});
    save(Table::accounts, account);

    std::size_t turns = 0;
    for (const char* const permission : {"work", "ask", "full"}) {
        for (const char* const id : {"ada", "ben"}) {
            Json member = agent(id);
            member["permission"] = permission;
            save(Table::agents, member);
        }
        set_answers({beds_for_ben, answer_of_program, answer_of_program});
        wait_for(start({{"projectId", "garden"}, {"workerAgentIds", {"ben"}}}), "completed");
        turns += 2;
        std::size_t rule_count = 0;
        for (const Json& call : claude.calls()) {
            const std::vector<std::string> arguments = base::texts(call, "arguments");
            const auto disallowed = std::ranges::find(arguments, "--disallowedTools");
            rule_count += std::count(disallowed, arguments.end(), "Read(./.env)");
        }
        EXPECT_EQ(rule_count, turns) << permission;
    }
}

}  // namespace
