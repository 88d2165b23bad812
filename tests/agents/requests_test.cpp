#include "agents/requests.h"

#include "agents/colleagues.h"
#include "agents/copied_project.h"
#include "planning/plans.h"
#include "planning/todos.h"
#include "runs/finish.h"
#include "store/private_answers.h"
#include "store/settings_rows.h"

using store::Table;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

// Carries out tool requests as if a run of the agent Ada had made them.
class Requests : public Colleagues {
  protected:
    Json run_with_requests(const std::vector<Json>& requests, const char* status = "completed",
                           bool is_private = false) {
        write_requests(requests);
        Json task{{"id", "t"},       {"agentId", "ada"}, {"conversationId", chat}, {"projectId", "garden"},
                  {"prompt", "Dig"}, {"status", status}, {"private", is_private}};
        save(Table::tasks, task);
        runs::FinishedRun run{test.profile, queue, task};
        agents::handle_requests(run);
        return load(Table::tasks, "t");
    }
    void write_requests(const std::vector<Json>& requests) {
        const auto folder = agent_tools::request_folder(test.profile.folder, "t");
        base::make_private_folder(folder);
        for (const Json& request : requests)
            agent_tools::log_request(folder, request);
    }
    std::vector<Json> load_all(Table table, std::string_view prefix = "") {
        std::vector<Json> found;
        for (const store::Record& record : store::find_records(*test.lock(), table, {.id_prefix = prefix}))
            found.push_back(*record);
        return found;
    }
    std::vector<std::string> notes() {
        std::vector<std::string> texts;
        for (const Json& note : load_all(Table::memory)) {
            if (base::text_equals(note, "source", "agent")) texts.push_back(note["text"]);
        }
        return texts;
    }
};

TEST_F(Requests, ChangeTasksAndPlans) {
    const Json of_bob = planning::save_todo(*test.lock(), {{"title", "Bob's"}, {"owner", "bob"}}, "user");
    add_agent("ada", {{"projects", {"house"}}});  // the run began in "garden" and may finish its tasks
    const Json open =
        planning::save_todo(*test.lock(), {{"title", "Water"}, {"projectId", "garden"}}, "user");
    const Json task =
        run_with_requests({{{"kind", "todo"}, {"title", "Dig"}},
                           {{"kind", "todo"}, {"title", "Pay"}, {"owner", "user"}, {"due", "2027-02-01"}},
                           {{"kind", "todo"}, {"id", open["id"]}, {"status", "doing"}},
                           {{"kind", "todo"}, {"id", of_bob["id"]}, {"status", "done"}},
                           {{"kind", "plan"}, {"title", "Launch "}, {"text", "old"}},
                           {{"kind", "plan"}, {"title", "launch"}, {"text", "new"}}});
    const Json todos = planning::load_todos(*test.lock());
    ASSERT_EQ(todos.size(), 4u);
    EXPECT_EQ(todos[0]["owner"], "user");
    EXPECT_EQ(todos[1]["owner"], "ada");
    EXPECT_EQ(todos[1]["projectId"], "garden");
    EXPECT_EQ(todos[2]["owner"], "ada");  // an agent that takes a task becomes its owner
    EXPECT_EQ(todos[3]["status"], "open");
    EXPECT_THAT(messages_in(chat),
                ElementsAre("The task could not be saved: This task belongs to someone else"));
    const auto plans = planning::plans_of(*test.lock(), "ada");
    ASSERT_EQ(plans.size(), 1u);
    EXPECT_EQ((*plans[0])["text"], "new");
    EXPECT_TRUE((*plans[0])["versions"].empty());
    EXPECT_EQ(task["plansUpdated"], Json::array({"launch"}));
    EXPECT_EQ(task["todosUpdated"], (Json{"Dig", "Pay", "Water"}));
}

TEST_F(Requests, ReportThatAPlanReplacedTheUsersChange) {
    const Json request{{"kind", "plan"}, {"title", "Launch"}, {"text", "- [ ] Book"}};
    run_with_requests({request});
    const std::string id = (*planning::plans_of(*test.lock(), "ada")[0])["id"];
    planning::tick_step(*test.lock(), "ada", id, {"Book"}, true);
    run_with_requests({request});
    EXPECT_THAT(messages_in(chat), ElementsAre(HasSubstr("You changed the plan “Launch”")));
    run_with_requests({{{"kind", "plan"}, {"title", "Launch"}, {"text", "new"}}});
    EXPECT_EQ(messages_in(chat).size(), 1u);
}

TEST_F(Requests, KeepTheLatestNotesOfAProject) {
    save(Table::memory, {{"id", "own"}, {"text", "The person's"}, {"projectId", "garden"}});
    std::vector<Json> many;
    for (int i = 0; i < 1000; ++i)
        many.push_back({{"kind", "note"}, {"text", std::to_string(i)}});
    many.push_back({{"kind", "note"}, {"text", std::string(600, 'x')}});
    many.push_back({{"kind", "note"}, {"text", "999"}});
    const Json task = run_with_requests(many);
    EXPECT_EQ(task["savedNotes"].size(), 1002u);
    EXPECT_EQ(task["savedNotes"][1000].get<std::string>().size(), 600u);
    std::vector<std::string> saved = notes();
    ASSERT_EQ(saved.size(), 25u);
    EXPECT_EQ(saved.front(), "976");
    EXPECT_EQ(saved.back(), std::string(500, 'x'));
    run_with_requests(
        {{{"kind", "note"}, {"text", "new sk-4f9aZ81kQ2mB7xT0"}}, {{"kind", "note"}, {"text", "999"}}});
    EXPECT_EQ(notes().front(), "977");
    EXPECT_EQ(notes().back(), "new [hidden]") << "other agents read the notes, so secrets are removed";
    EXPECT_FALSE(load(Table::memory, "own").is_null());
}

// Whether other agents learn what is in the user's mail is for the user to decide.
TEST_F(Requests, HidePrivateNotesFromOtherAgents) {
    const auto count = [&](bool is_private) {
        return std::ranges::count(load_all(Table::memory), is_private, store::is_private);
    };
    const std::vector<Json> requests{{{"kind", "note"}, {"text", "The shop opens at nine"}}};
    run_with_requests(requests, "completed", true);
    EXPECT_EQ(count(true), 1);
    EXPECT_THAT(messages_in(chat), ElementsAre(HasSubstr("To let them, open it in Projects")));
    run_with_requests(requests);
    EXPECT_EQ(count(false), 1) << "a run without private data may share the same note";
    run_with_requests(requests, "completed", true);
    EXPECT_EQ(load_all(Table::memory).size(), 2u);
    EXPECT_EQ(messages_in(chat).size(), 1u);

    std::vector<Json> mornings;
    for (int i = 0; i < 30; ++i)
        mornings.push_back({{"kind", "note"}, {"text", std::to_string(i)}});
    run_with_requests(mornings, "completed", true);
    EXPECT_EQ(count(true), 25);
    EXPECT_EQ(count(false), 1) << "private notes don't replace shared ones";
}

// The app can be killed before the run's record is marked as private. The mark in the request folder remains.
TEST_F(Requests, OfAnInterruptedRunStayPrivate) {
    write_requests({{{"kind", "note"}, {"text", "The door opens with 4711"}}});
    base::write_file(agent_tools::request_folder(test.profile.folder, "t") / agent_tools::private_marker, "");
    save(Table::tasks,
         {{"id", "t"}, {"agentId", "ada"}, {"conversationId", chat}, {"status", "interrupted"}});
    agents::finish_interrupted_requests(test.profile, queue)({});
    ASSERT_EQ(load_all(Table::memory).size(), 1u);
    EXPECT_TRUE(store::is_private(load_all(Table::memory)[0]));
    EXPECT_EQ(load(Table::tasks, "t")["private"], true);
}

TEST_F(Requests, SaveProposalsForTheUser) {
    const Json card{{"kind", "card"}, {"section", "now"}, {"text", " Roses "}};
    const Json skill{
        {"kind", "skill"}, {"name", std::string(100, 'n')}, {"description", "d"}, {"instructions", "i"}};
    const Json task = run_with_requests({card,
                                         {{"kind", "card"}, {"section", "Now"}, {"text", "x"}},
                                         skill,
                                         skill,
                                         {{"kind", "notify"}, {"message", "Sign in, please"}}});
    const auto skills = load_all(Table::settings, "skill-proposal:");
    ASSERT_EQ(skills.size(), 1u);  // one run may make three proposals, so the last one is dropped
    EXPECT_THAT(messages_in(chat), ElementsAre(HasSubstr("some of it is missing (1)")));
    EXPECT_EQ(skills[0]["status"], "pending");
    EXPECT_EQ(skills[0]["runId"], "t");
    EXPECT_EQ(skills[0]["name"].get<std::string>().size(), 80u);
    const auto cards = load_all(Table::settings, "project-card-proposal:");
    ASSERT_EQ(cards.size(), 1u);
    EXPECT_EQ(cards[0]["text"], "Roses");
    EXPECT_EQ(task["cardProposals"], Json::array({cards[0]["id"]}));
    EXPECT_EQ(task["needsUser"], "Sign in, please");
    EXPECT_THAT(test.desktop.notifications(), ElementsAre("Ada needs you: Sign in, please",
                                                          "Ada proposes a skill: " + std::string(80, 'n')));
    EXPECT_TRUE(load(Table::settings, "project-card:garden").is_null());
    run_with_requests({card});
    EXPECT_EQ(load_all(Table::settings, "project-card-proposal:").size(), 1u);
}

TEST_F(Requests, OfAStoppedRunAreDiscarded) {
    run_with_requests({{{"kind", "note"}, {"text", "x"}}, ask_request("bob", "Hello")}, "cancelled");
    EXPECT_THAT(notes(), IsEmpty());
    EXPECT_THAT(base::entries_of(agent_tools::request_folders(test.profile.folder)), IsEmpty());
}

TEST_F(Requests, SendAtMostFiveMessages) {
    turns["bob"] = {{"Yes"}};
    turns["ada"] = {{"Good"}};
    run_with_requests(std::vector<Json>(7, ask_request("bob", "Hello")));
    EXPECT_EQ(tasks().size(), 6u);
    EXPECT_THAT(messages_in(chat), ElementsAre(HasSubstr("one run may address at most 5"),
                                               HasSubstr("one run may address at most 5")));
}

// After a kill, the next start continues after the last request that was carried out.
TEST_F(Requests, AreHandledOnceIfTheAppWasKilled) {
    turns["bob"] = {{"Yes"}};
    turns["ada"] = {{"Good"}};
    write_requests(
        {{{"kind", "todo"}, {"title", "Dig"}}, ask_request("bob", "One"), ask_request("bob", "Two")});
    save(Table::tasks, {{"id", "t"},
                        {"agentId", "ada"},
                        {"conversationId", chat},
                        {"projectId", "garden"},
                        {"prompt", "Dig"},
                        {"status", "interrupted"}});
    // The to-dos are stored, and the first question has been sent.
    save(Table::settings,
         {{"id", "agent-requests:t"}, {"kind", "agent-requests"}, {"kept", true}, {"sent", 1}});
    // Bob's run for the first question, interrupted before he answered.
    const std::string inbox = store::create_conversation(*test.lock(), "a", "", "bob");
    save(Table::tasks, {{"id", "asked"},
                        {"agentId", "bob"},
                        {"conversationId", inbox},
                        {"prompt", "?"},
                        {"askDepth", 1},
                        {"askedBy", {{"runId", "t"}, {"agentId", "ada"}, {"conversationId", chat}}},
                        {"status", "interrupted"},
                        {"error", "The app ended"}});
    save(Table::settings, {{"id", "agent-requests:asked"}, {"kind", "agent-requests"}});
    const auto finish_requests = agents::finish_interrupted_requests(test.profile, queue);
    finish_requests({});
    finish_requests({});
    wait_until_idle();

    EXPECT_THAT(planning::load_todos(*test.lock()), IsEmpty());
    std::vector<std::string> prompts;
    for (const Json& task : tasks()) {
        if (base::text(task, "id").size() > 10) prompts.push_back(task["prompt"]);
    }
    EXPECT_THAT(prompts,
                testing::UnorderedElementsAre("Agent Bob did not answer: The app ended",
                                              "Agent Ada writes:\n\nTwo", "Agent Bob answered:\n\nYes"));
    EXPECT_THAT(load_all(Table::settings, "agent-requests:"), IsEmpty());
}

// The app is killed while it delivers the first of two messages.
TEST_F(Requests, SendEachMessageOnceIfKilledDuringDelivery) {
    struct Killed {};
    struct : NoDesktop {
        void notify(const std::string&, const std::string&) override { throw Killed{}; }
    } desktop;
    store::Profile first_start{test.folder.path, *test.workspace, desktop, test.active,
                               [](std::string_view, const Json&) {}};
    add_agent("bob", {{"permission", "full"}});  // so that each message needs the user's approval
    write_requests({ask_request("bob", "One"), ask_request("bob", "Two")});
    Json task{{"id", "t"}, {"agentId", "ada"}, {"conversationId", chat}, {"status", "completed"}};
    save(Table::tasks, task);
    runs::FinishedRun run{first_start, queue, task};
    EXPECT_THROW(agents::handle_requests(run), Killed);
    for (int start = 0; start < 2; ++start)
        agents::finish_interrupted_requests(test.profile, queue)({});
    std::vector<std::string> prompts;
    for (const Json& asked : tasks())
        prompts.emplace_back(base::text(asked, "prompt"));
    EXPECT_THAT(prompts, ElementsAre("", "Agent Ada writes:\n\nOne", "Agent Ada writes:\n\nTwo"));
}

// The stored answer asks for a next part, but the app was killed before that run was prepared.
TEST_F(Requests, ContinueAnUnfinishedAnswerAfterAKill) {
    turns["ada"] = {{"Good"}};
    turns["bob"] = {{"The rest"}};
    const std::string inbox = store::create_conversation(*test.lock(), "a", "", "bob");
    const Json asked{{"id", "asked"},
                     {"agentId", "bob"},
                     {"accountId", "a"},
                     {"conversationId", inbox},
                     {"prompt", "Dig"},
                     {"askDepth", 1},
                     {"askedBy", {{"runId", "t"}, {"agentId", "ada"}, {"conversationId", chat}}}};
    save(Table::settings, {{"id", "agent-requests:asked"}, {"kind", "agent-requests"}});
    {
        providers::Run run{test.profile, asked, test.active.begin("run:asked")};
        runs::finish(run, {.turn = providers::Turn{"Half of it.\n[[tavrel:continue]]", nullptr}});
        ASSERT_EQ(runs::try_save_run(run, true), runs::SaveResult::all);
    }
    for (int start = 0; start < 2; ++start) {
        const auto next_parts = runs::continue_interrupted_answers(test.profile, queue);
        const auto requests = agents::finish_interrupted_requests(test.profile, queue);
        next_parts({});
        requests({});
        wait_until_idle();
    }
    EXPECT_THAT(messages_in(inbox), ElementsAre("Half of it.", "The rest"));
    EXPECT_EQ(tasks().back()["prompt"], "Agent Bob answered:\n\nHalf of it.\n\nThe rest");
    EXPECT_EQ(tasks().size(), 3u);
    EXPECT_THAT(load_all(Table::settings, "next-part:"), IsEmpty());
}

// The asking agent waits for the last part of an answer, and the app is killed before that part has ended.
TEST_F(Requests, AreAnsweredByTheLastPartAfterAKill) {
    turns["ada"] = {{"Good"}};
    Json asked{{"id", "first"},
               {"agentId", "bob"},
               {"conversationId", store::create_conversation(*test.lock(), "a", "", "bob")},
               {"prompt", "Dig"},
               {"askDepth", 1},
               {"askedBy", {{"runId", "t"}, {"agentId", "ada"}, {"conversationId", chat}}},
               {"status", "completed"},
               {"output", "Half of it."}};
    save(Table::tasks, asked);
    runs::FinishedRun first{test.profile, queue, asked};
    first.next_run = "last";
    agents::answer_asking_agent(first);
    Json last = asked;
    last.update({{"id", "last"}, {"output", "All of it."}});
    save(Table::tasks, last);
    agents::finish_interrupted_requests(test.profile, queue)({});
    wait_until_idle();
    EXPECT_EQ(tasks().back()["prompt"], "Agent Bob answered:\n\nAll of it.");
}

// A restored copy of the workspace doesn't know which requests have been carried out since it was made.
TEST_F(Requests, AreDiscardedWhenTheWorkspaceIsRestored) {
    write_requests({{{"kind", "todo"}, {"title", "Dig"}}});
    save(Table::tasks,
         {{"id", "t"}, {"agentId", "ada"}, {"conversationId", chat}, {"status", "interrupted"}});
    save(Table::settings, {{"id", "agent-requests:t"}, {"kind", "agent-requests"}});
    save(Table::tasks, {{"id", "half"},
                        {"agentId", "ada"},
                        {"accountId", "a"},
                        {"conversationId", chat},
                        {"prompt", "Dig"},
                        {"status", "completed"},
                        {"output", "Half of it.\n[[tavrel:continue]]"}});
    save(Table::settings, {{"id", "next-part:half"}, {"kind", "next-part"}});
    store::adapt_restored_settings(*test.lock());
    for (int start = 0; start < 2; ++start) {
        runs::continue_interrupted_answers(test.profile, queue)({});
        agents::finish_interrupted_requests(test.profile, queue)({});
    }
    EXPECT_THAT(planning::load_todos(*test.lock()), IsEmpty());
    EXPECT_EQ(tasks().size(), 2u) << "the answer may have been completed after the backup";
}

}  // namespace

TEST_F(Requests, RecordWhereAProjectWasCopiedFrom) {
    const std::filesystem::path folder = test.profile.folder / "work";
    const auto source_after = [&](const char* note) {
        base::make_private_folder(folder);
        base::write_file(folder / ".tavrel-source", note);
        Json task{{"id", "t"}, {"projectId", "garden"}, {"workingFolderCanonical", folder.string()}};
        runs::FinishedRun run{test.profile, queue, task};
        agents::record_copied_project(run);
        return base::text(load(Table::projects, "garden"), "sourceFolder", "none") == "/home/ann/garden";
    };
    EXPECT_FALSE(source_after("not a folder"));
    EXPECT_TRUE(source_after("/home/ann/garden\n"));
    EXPECT_TRUE(source_after("x"));  // the known folder is kept
}
