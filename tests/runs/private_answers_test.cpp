#include "runs/private_answers.h"

#include <gmock/gmock.h>

#include "base/files.h"
#include "mail/run_tools.h"
#include "providers/agent_run.h"
#include "runs/run_artifacts.h"
#include "runs/test_profile.h"
#include "store/chats/conversations.h"
#include "store/chats/messages.h"
#include "store/records.h"

using store::Table;

// An answer is private to its agent if it is based on anything that the user gave only to that agent.
TEST(PrivateAnswers, IncludeAnswersBasedOnPrivateData) {
    TestProfile test;
    std::string private_chat;
    std::string garden;
    std::string stopped;
    {
        const auto db = test.lock();
        store::save_record(*db, Table::accounts, {{"id", "a"}});
        private_chat = store::create_conversation(*db, "a", "", "ada");
        garden = store::create_conversation(*db, "a", "", "ada");
        store::append_message(*db, private_chat, "assistant", "Petr writes this", {{"onlyFor", "ada"}});
        store::append_message(*db, private_chat, "user", "Shorter, please", nullptr);
        store::append_message(*db, garden, "user", "Hello", nullptr);
        stopped = store::create_conversation(*db, "a", "", "ada");
        store::append_message(*db, stopped, "user", "What does Petr write?", {{"taskId", "cut"}});
        store::save_record(*db, Table::tasks, {{"id", "cut"}, {"status", "cancelled"}, {"private", true}});
        store::save_record(*db, Table::tasks, {{"id", "read"}, {"private", true}});
        store::save_record(*db, Table::tasks, {{"id", "other"}});
        store::save_record(*db, Table::settings, {{"id", "together"}, {"taskIds", {"other", "read"}}});
    }
    const std::tuple<const char*, Json, bool> cases[] = {
        {"an ordinary one", {{"contextConversationId", garden}, {"askedBy", {{"runId", "other"}}}}, false},
        {"has read mail", {{"contextConversationId", garden}, {"private", true}}, true},
        {"was given GitHub data",
         {{"contextConversationId", garden}, {"connectionBindings", {{{"id", "x"}}}}},
         true},
        {"goes on in that chat", {{"contextConversationId", private_chat}}, true},
        {"goes on after it in a new chat",
         {{"conversationId", garden}, {"contextConversationId", private_chat}},
         true},
        {"goes on after one that was stopped", {{"contextConversationId", stopped}}, true},
        {"was asked by who has read it", {{"askedBy", {{"runId", "read"}}}}, true},
        {"got a colleague's answer", {{"answeredBy", {{"runId", "read"}}}}, true},
        {"works in a team that was asked for there",
         {{"contextConversationId", garden}, {"originConversation", private_chat}},
         true},
        {"got a team member's result", {{"teamRunId", "together"}}, true},
        {"got the result of a workflow's earlier step", {{"workflowRunId", "together"}}, true},
    };
    for (auto [what, task, is_private] : cases) {
        runs::mark_private_answer(test.profile.workspace, task);
        EXPECT_EQ(base::flag(task, "private"), is_private) << what;
    }
}

// The app may be killed at any moment, and the answer that is saved by then stays.
TEST(PrivateAnswers, AreMarkedAsSoonAsMailIsRead) {
    TestProfile test;
    store::save_record(*test.lock(), Table::agents, {{"id", "ada"}, {"publishChannels", {"letters"}}});
    store::save_record(*test.lock(), Table::settings,
                       {{"id", "letters"}, {"platform", "email"}, {"enabled", true}});
    providers::Run run{test.profile, {{"id", "t"}, {"agentId", "ada"}}, test.active.begin("run:t")};
    const Json account;
    const providers::AgentRun agent{run, account, *providers::find_agent_program("claude-code"),
                                    store::purpose_of(run.task()), "claude"};
    const auto is_marked = [&](const char* said) {
        run.add_answer(said);
        run.save();
        return base::flag(*store::load_record(*test.lock(), Table::tasks, "t"), "private");
    };
    const auto server = mail::offer_mailbox(agent);
    ASSERT_TRUE(server);
    EXPECT_FALSE(is_marked("I look into the letters."));
    // The server does this before it reads mail.
    base::write_file(server->entry["args"].back().get<std::string>(), "");
    EXPECT_TRUE(is_marked("The door opens with 4711."));
}

// Other agents are told what was asked, which can contain private content from a colleague.
TEST(PrivateAnswers, AreOmittedFromTheSharedMemory) {
    TestProfile test;
    store::save_record(*test.lock(), Table::tasks, {{"id", "read"}, {"private", true}});
    const Json task{{"id", "t"},
                    {"status", "completed"},
                    {"agentId", "bob"},
                    {"private", true},
                    {"prompt", "Agent Ada answered: the door opens with 4711"},
                    {"output", "Thanks"},
                    {"answeredBy", {{"runId", "read"}}}};
    runs::save_run_artifacts(test.profile, task, true);
    const store::Record note = store::load_record(*test.lock(), Table::memory, "auto-t");
    ASSERT_TRUE(note);
    EXPECT_THAT(base::text(*note, "text"), testing::Not(testing::HasSubstr("4711")));
}
