#include "agents/messages.h"

#include <fstream>

#include "agents/colleagues.h"
#include "attachments/store.h"
#include "base/files.h"
#include "platform/folders.h"
#include "runs/new_run.h"
#include "store/failure_of.h"
#include "store/private_answers.h"

using store::Table;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;

namespace {

TEST_F(Colleagues, AskEachOtherAndReceiveAnswers) {
    turns["ada"] = {{"I asked Bob.", {ask_request("bob", "Which rose is red?")}}, {"It is Ophelia."}};
    turns["bob"] = {{"Ophelia"}};
    const std::string first = send_message("Find out which rose is red");
    wait_until_idle();

    const std::vector<Json> all = tasks();
    ASSERT_EQ(all.size(), 3u);
    const Json& asked = all[1];
    EXPECT_EQ(asked["agentId"], "bob");
    EXPECT_EQ(asked["prompt"], "Agent Ada writes:\n\nWhich rose is red?");
    EXPECT_EQ(asked["askedBy"],
              (Json{{"runId", first}, {"agentId", "ada"}, {"conversationId", chat}, {"agentName", "Ada"}}));
    EXPECT_EQ(asked["projectId"], "garden");
    EXPECT_EQ(asked["languageText"], "Find out which rose is red");
    EXPECT_EQ(all[0]["askedAgents"][0]["taskId"], asked["id"]);

    const Json& answer = all[2];
    EXPECT_EQ(answer["conversationId"], chat);
    EXPECT_EQ(answer["prompt"], "Agent Bob answered:\n\nOphelia");
    EXPECT_EQ(answer["answeredBy"]["agentId"], "bob");
    EXPECT_EQ(answer["askDepth"], 2);
    EXPECT_TRUE(answer["includeContext"]);
    EXPECT_THAT(messages_in(chat), ElementsAre("I asked Bob.", "It is Ophelia."));
    const std::string inbox = asked["conversationId"];
    EXPECT_EQ((*store::load_organization(*test.lock(), inbox))["title"], "From colleagues");

    // The next question goes to the same chat. Afterwards no stored requests are left.
    turns["ada"] = {{"Asked again", {ask_request("bob", "And the white one?")}}, {"Thanks"}};
    send_message("And the white one?");
    wait_until_idle();
    EXPECT_EQ(tasks()[4]["conversationId"], inbox);
    EXPECT_THAT(store::find_ids(*test.lock(), Table::settings, {.id_prefix = "agent-requests:"}), IsEmpty());
    EXPECT_THAT(base::entries_of(agent_tools::request_folders(test.profile.folder)), IsEmpty());
}

TEST_F(Colleagues, StopAtTheMessageLimit) {
    // Without a limit, they would ask each other forever, with two questions in each of Ada's answers.
    turns["ada"] = {{"I ask Bob twice", {ask_request("bob", "One?"), ask_request("bob", "Two?")}}};
    turns["bob"] = {{"I ask back", {ask_request("ada", "Why?")}}};
    send_message("Begin");
    wait_until_idle();
    std::int64_t deepest = 0;
    for (const Json& task : tasks())
        deepest = std::max(deepest, base::integer(task, "askDepth"));
    EXPECT_EQ(deepest, 3);
    const std::vector<std::string> said = messages_in(chat);
    EXPECT_THAT(said, Contains(HasSubstr("exchanged enough messages")));
    EXPECT_LT(tasks().size(), 40u);
}

// At the limit of the exchange, the answer becomes a note in the chat of the agent that asked. Other agents
// could find it there.
TEST_F(Colleagues, KeepAnUndeliveredPrivateAnswerPrivate) {
    Json answered{{"id", "t"},
                  {"agentId", "bob"},
                  {"status", "completed"},
                  {"output", "The door opens with 4711"},
                  {"private", true},
                  {"askDepth", 3},
                  {"askedBy", {{"agentId", "ada"}, {"conversationId", chat}, {"runId", "x"}}}};
    save(Table::tasks, answered);
    runs::FinishedRun run{test.profile, queue, answered};
    agents::answer_asking_agent(run);
    const Json note = store::load_messages(*test.lock(), chat)["messages"].back();
    EXPECT_THAT(note["text"].get<std::string>(), HasSubstr("4711"));
    EXPECT_TRUE(store::is_private(note["metadata"]));
}

// Both agents use the same account, whose sign-in expires during the second agent's run.
TEST_F(Colleagues, ReportThatTheSignInHasExpired) {
    Json account = load(Table::accounts, "a");
    account["status"] = "disconnected";
    save(Table::accounts, account);
    Json failed{
        {"id", "t"},          {"agentId", "bob"},
        {"status", "failed"}, {"error", "Please run /login"},
        {"askDepth", 1},      {"askedBy", {{"agentId", "ada"}, {"conversationId", chat}, {"runId", "x"}}}};
    save(Table::tasks, failed);
    runs::FinishedRun run{test.profile, queue, failed};
    agents::answer_asking_agent(run);
    EXPECT_THAT(messages_in(chat).back(), HasSubstr("needs to be signed in again"));

    save(Table::settings, {{"id", "ui-language"}, {"language", "cs"}});
    agents::answer_asking_agent(run);
    EXPECT_THAT(messages_in(chat).back(),
                StartsWith("Agent Bob neodpověděl: Účet je potřeba znovu přihlásit"));
}

TEST_F(Colleagues, ReportWhyAnAgentDidNotAnswer) {
    turns["ada"] = {{"I asked", {ask_request("bob", "Hello?")}}, {"Then without Bob"}};
    send_message("Ask Bob");
    wait_until_idle();
    EXPECT_EQ(tasks().back()["prompt"], "Agent Bob did not answer: Nothing to say");

    // A retry by the user still answers Ada's question.
    const Json failed = tasks()[1];
    turns["bob"] = {{"Here I am"}};
    runs::create_run(test.profile, queue,
                     {.request = {.conversation = failed["conversationId"],
                                  .account = "a",
                                  .agent = "bob",
                                  .prompt = failed["prompt"]},
                      .retry_of = failed["id"]});
    wait_until_idle();
    EXPECT_EQ(tasks().back()["prompt"], "Agent Bob answered:\n\nHere I am");

    // A run that the user rejects sends no answer to the agent that asked.
    add_agent("bob", {{"autoApprove", false}});
    turns["ada"] = {{"I asked", {ask_request("bob", "Hello?")}}, {"Never said"}};
    send_message("Ask Bob again");
    wait_until_idle();
    const Json waiting = tasks().back();
    ASSERT_EQ(waiting["status"], "waiting-approval");
    EXPECT_THAT(test.desktop.notifications(),
                Contains(StartsWith("Bob is waiting for approval: Agent Ada writes")));
    runs::decide(test.profile, queue, base::text(waiting, "id"), false);
    const std::size_t before = tasks().size();
    agents::finish_interrupted_requests(test.profile, queue)({});
    wait_until_idle();
    EXPECT_EQ(tasks().size(), before);
}

// A request from another agent starts without approval only if it stays within the rights of both.
TEST_F(Colleagues, StartWithoutApprovalOnlyWithinTheRightsOfBoth) {
    base::make_private_folder(platform::home_folder() / "Documents");
    struct Case {
        const char* asking;
        const char* asked;
        bool share_a_project;
        bool starts;
    };
    constexpr Case cases[] = {
        {"read-only", "read-only", false, true},
        {"read-only", "work", true, false},
        {"ask", "work", true, true},
        {"ask", "work", false, false},
        {"work", "ask", true, false},
        {"full", "full", true, false},
        {"full", "ask", true, true},
    };
    runs::Queue idle{test.profile, [](const Json&, store::ActiveWork::Entry) {}};
    for (const Case& one : cases) {
        add_agent("ada", {{"permission", one.asking}});
        add_agent("bob",
                  {{"permission", one.asked}, {"projects", {one.share_a_project ? "garden" : "house"}}});
        std::string status;
        agents::send(test.profile, idle, {.to = "bob", .text = "Hello", .from = {{"agentId", "ada"}}},
                     [&](store::Connection&, const Json& task) { status = task["status"]; });
        EXPECT_EQ(status, one.starts ? "queued" : "waiting-approval") << one.asking << " asks " << one.asked;
    }
    // If the asking agent no longer exists, the user has to approve the run.
    std::string status;
    agents::send(test.profile, idle, {.to = "bob", .text = "Hello", .from = {{"agentId", "eve"}}},
                 [&](store::Connection&, const Json& task) { status = task["status"]; });
    EXPECT_EQ(status, "waiting-approval");

    for (int i = 8; i < 12; ++i)
        agents::send(test.profile, idle, {.to = "bob", .text = "Hello", .from = {{"agentId", "ada"}}},
                     [](store::Connection&, const Json&) {});
    EXPECT_EQ(
        failure_of([&] {
            agents::send(test.profile, idle, {.to = "bob", .text = "Hello"},
                         [](store::Connection&, const Json&) {});
        }),
        "Too many agents are already working on each other's requests; the next step is up to the user");
}

// The approval covered a run that could only read, so a follow-up that may change files needs a new one.
TEST_F(Colleagues, NeedANewApprovalIfAnAgentHasMoreRights) {
    base::make_private_folder(platform::home_folder() / "Documents");
    turns["bob"] = {{"Yes"}};
    const auto answer_to = [&](const char* permission) {
        add_agent("ada", {{"autoApprove", false}});
        turns["ada"] = {{"I asked", {ask_request("bob", "May I?")}}, {"Good"}};
        const std::string first = send_message("Ask Bob");
        add_agent("ada", {{"autoApprove", false}, {"permission", permission}});
        runs::decide(test.profile, queue, first, true);
        wait_until_idle();
        return tasks().back();
    };
    EXPECT_EQ(answer_to("read-only")["status"], "completed");
    const Json waiting = answer_to("work");
    EXPECT_EQ(waiting["status"], "waiting-approval");
    EXPECT_EQ(waiting["prompt"], "Agent Bob answered:\n\nYes");
}

TEST_F(Colleagues, SendOnlyPermittedFiles) {
    const TestFolder garden;
    const TestFolder elsewhere;
    const auto make = [](const std::filesystem::path& file) {
        std::ofstream{file} << "roses";
        return file.string();
    };
    make(elsewhere.path / "secret.txt");
    std::filesystem::create_symlink(elsewhere.path / "secret.txt", garden.path / "link.txt");
    std::filesystem::create_hard_link(elsewhere.path / "secret.txt", garden.path / "hard.txt");
    std::filesystem::create_directories(garden.path / ".claude");
    std::ofstream{garden.path / ".claude/settings.json"}
        << Json{{"permissions", {{"deny", {"Read(./diary.txt)"}}}}};
    const std::pair<std::string, std::string> cases[] = {
        {make(garden.path / "diary.txt"), "Credentials cannot be sent between agents"},
        {garden.path / "none.txt", " not found"},
        {"plan.txt", " not found"},
        {make(garden.path / "my.PEM"), "Credentials cannot be sent between agents"},
        {garden.path / "link.txt", "is outside the agent's work folder"},
        {garden.path / "hard.txt", "This file cannot be sent between agents"},
        {garden.path, "This file cannot be sent between agents"},
    };
    Json task{{"id", "t"},
              {"agentId", "ada"},
              {"conversationId", chat},
              {"status", "completed"},
              {"sandbox", ""},
              {"workingFolderCanonical", garden.path.string()}};
    for (const auto& [file, why] : cases) {
        const auto folder = agent_tools::request_folder(test.profile.folder, "t");
        base::make_private_folder(folder);
        Json request = ask_request("bob", "Look");
        request["file"] = file;
        agent_tools::log_request(folder, request);
        runs::FinishedRun run{test.profile, queue, task};
        agents::handle_requests(run);
        EXPECT_THAT(messages_in(chat).back(), HasSubstr(why)) << file;
    }
    EXPECT_THAT(tasks(), IsEmpty());

    const auto folder = agent_tools::request_folder(test.profile.folder, "t");
    base::make_private_folder(folder);
    Json request = ask_request("bob", "Look");
    make(garden.path / "plan.txt");
    request["file"] = "plan.txt";  // relative to the agent's work folder
    agent_tools::log_request(folder, request);
    turns["bob"] = {{"Seen"}};
    turns["ada"] = {{"Good"}};
    runs::FinishedRun run{test.profile, queue, task};
    agents::handle_requests(run);
    queue.start_next();
    wait_until_idle();
    EXPECT_THAT(base::text(tasks().front(), "prompt"), HasSubstr("Attached file: plan.txt"));
    EXPECT_EQ(tasks().front()["attachments"].size(), 1u) << tasks().front();

    // If the request needs approval, the file is kept until the user decides.
    base::make_private_folder(platform::home_folder() / "Documents");
    add_agent("bob", {{"permission", "work"}});
    agents::send(
        test.profile, queue,
        {.to = "bob", .text = "Look", .from = {{"agentId", "ada"}}, .files = {garden.path / "my.PEM"}},
        [](store::Connection&, const Json&) {});
    const Json waiting = tasks().back();
    EXPECT_EQ(waiting["status"], "waiting-approval");
    const auto inbox =
        attachments::conversation_folder(test.profile.folder, base::text(waiting, "conversationId"));
    EXPECT_THAT(base::entries_of(inbox), testing::Not(Contains(inbox / "my.PEM")));
    runs::decide(test.profile, queue, base::text(waiting, "id"), true);
    EXPECT_THAT(base::entries_of(inbox), Contains(inbox / "my.PEM"));
    wait_until_idle();
}

}  // namespace
