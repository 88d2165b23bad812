#include <csignal>

#include "flows/end_to_end.h"

using namespace testing;

namespace {

class Conversation : public EndToEndTest {
  protected:
    Conversation() {
        open_tavrel();
        connect_claude();
    }
};

TEST_F(Conversation, ARunningAgentReceivesMessagesAndCanBeStopped) {
    const std::string chat = chat_with("ada");
    script_claude(report_progress("Counting") + "read\n" + answer_with("Counted backwards"));
    const Json task = send_message(chat, "ada", "Count");
    wait_for_first_step(task);
    const Json word = send_message(chat, "ada", "Backwards, please");
    EXPECT_TRUE(base::flag(word, "steered"));
    EXPECT_EQ(word["id"], task["id"]);
    EXPECT_EQ(wait_for_end(task)["output"], "Counted backwards");
    EXPECT_THAT(recorded("input").back(), HasSubstr("Backwards, please"));

    script_claude("stubborn\nspawn\n" + report_progress("One, two") + "sleep 1000\n");
    const Json endless = send_message(chat, "ada", "Count to the end");
    wait_for_first_step(endless);
    tavrel->call("cancel_run", {{"id", endless["id"]}});
    const Json stopped = wait_for_end(endless);
    EXPECT_EQ(stopped["status"], "cancelled");
    EXPECT_EQ(stopped["partialOutput"], "One, two");
    EXPECT_NE(::kill(recorded("spawned").back().get<pid_t>(), 0), 0);

    script_claude(answer_with("Here"));
    EXPECT_EQ(wait_for_end(send_message(chat, "ada", "Are you there?"))["output"], "Here");
    EXPECT_THAT(last_request(), HasSubstr("One, two"));
}

TEST_F(Conversation, TheNextMessageResumesTheAgentsSession) {
    const std::string chat = chat_with("ada");
    script_claude("keep session\n" + answer_with("Hello Ann"));
    wait_for_end(send_message(chat, "ada", "I am Ann"));
    const Json second = wait_for_end(send_message(chat, "ada", "Who am I?"));
    EXPECT_TRUE(base::flag(second, "resumedSession"));

    const auto session = [&](std::size_t turn, const char* option) -> std::string {
        const auto arguments = base::texts(turns().at(turn), "arguments");
        const auto found = std::ranges::find(arguments, option);
        return found == arguments.end() ? "none" : *(found + 1);
    };
    EXPECT_EQ(session(1, "--resume"), session(0, "--session-id"));
    EXPECT_THAT(last_request(), AllOf(HasSubstr("Who am I?"), Not(HasSubstr("I am Ann"))));

    const auto sessions = tavrel->folder() / "profiles" / "claude" / "projects" / "work";
    EXPECT_FALSE(std::filesystem::is_empty(sessions));
    call_workspace("deleteConversation", {{"id", chat}});
    EXPECT_TRUE(std::filesystem::is_empty(sessions));
}

TEST_F(Conversation, ARestoredBackupDoesNotResumeALaterSession) {
    const std::string chat = chat_with("ada");
    script_claude("keep session\n" + answer_with("Hello Ann"));
    wait_for_end(send_message(chat, "ada", "I am Ann"));
    call_workspace("backup");
    wait_for_end(send_message(chat, "ada", "I like tulips"));
    const std::string copy = call_workspace("backups")[0]["filename"];
    call_workspace("restoreBackup",
                   {{"confirmed", true},
                    {"filename", copy},
                    {"token", call_workspace("previewBackup", {{"filename", copy}})["token"]}});
    ASSERT_EQ(tavrel->call("check_account", {{"id", "claude"}})["status"], "connected");
    const Json next = wait_for_end(send_message(chat, "ada", "What do I like?"));
    EXPECT_EQ(next["status"], "completed");
    EXPECT_FALSE(base::flag(next, "resumedSession"));
    EXPECT_THAT(last_request(), AllOf(HasSubstr("I am Ann"), Not(HasSubstr("tulips"))));
}

TEST_F(Conversation, AnAgentCanReadAttachedFilesAgainLater) {
    const std::string chat = chat_with("ada");
    const std::string list = "2 tulips\n2 tulips\n  1 rose";  // repeated lines count
    const auto attach = [&](const char* name) {
        Json request = message(chat, "ada", "Buy this");
        request["attachments"] = {home.path / name};
        return wait_for_end(tavrel->call("create_run", request));
    };
    const auto send = [&](const char* file, const std::string& content) {
        base::write_file(home.path / file, content);
        return attach(file);
    };
    script_claude("keep session\n" + answer_with("Bought"));
    EXPECT_EQ(send("list.txt", list)["output"], "Bought");
    EXPECT_THAT(last_request(), HasSubstr(list));

    EXPECT_TRUE(base::flag(send("more.txt", "more:\n" + list), "resumedSession"));
    EXPECT_THAT(last_request(), AllOf(HasSubstr("more:\n" + list), HasSubstr("1 older attached file")));

    script_claude("use tavrel_files read_attachment {\"path\":\"list.txt\"}\n" + answer_with("Two tulips"));
    wait_for_end(send_message(chat, "ada", "How many?"));
    EXPECT_EQ(recorded("answer").back(), list);
    EXPECT_THAT(last_request(), Not(HasSubstr("tulips")));

    std::filesystem::create_directory(home.path / "orders");
    base::write_file(home.path / "orders/monday.txt", "3 lilies");
    script_claude(answer_with("Bought"));
    EXPECT_EQ(attach("orders")["output"], "Bought");
    EXPECT_THAT(last_request(), HasSubstr("3 lilies"));
}

TEST_F(Conversation, AttachedFilesAreSharedOnlyAfterApproval) {
    const std::string chat = chat_with("ada", {{"autoApprove", false}});
    base::write_file(home.path / "salaries.txt", "Eva: 5");
    const auto decide = [&](const Json& task, bool approve) {
        tavrel->call("decide_run", {{"id", task["id"]}, {"approve", approve}});
        return call_workspace("task", {{"id", task["id"]}});
    };
    Json request = message(chat, "ada", "Add them up");
    request["attachments"] = {home.path / "salaries.txt"};
    const Json waiting = tavrel->call("create_run", request);
    wait_for_end(decide(send_message(chat, "ada", "Hello"), true));
    EXPECT_THAT(last_request(), Not(HasSubstr("salaries")));
    const Json rejected = decide(waiting, false);
    wait_for_end(decide(send_message(chat, "ada", "Are you there?"), true));
    EXPECT_THAT(last_request(), Not(HasSubstr("salaries")));

    request["attachments"] = Json::array({rejected["attachments"][0]["path"]});
    request["again"] = rejected["id"];
    const Json done = wait_for_end(decide(tavrel->call("create_run", request), true));
    EXPECT_THAT(last_request(), HasSubstr("Eva: 5"));
    EXPECT_EQ(done["attachments"][0]["name"], "salaries.txt");
    EXPECT_TRUE(std::filesystem::exists(done["attachments"][0]["path"].get<std::string>()));
}

TEST_F(Conversation, SixAgentsRunAtOnceAndTheNextIsQueued) {
    script_claude(report_progress("Working") + "wait gate\n" + answer_with("Done"));
    std::vector<Json> tasks;
    for (int number = 0; number < 7; ++number) {
        const std::string agent = "agent" + std::to_string(number);
        tasks.push_back(send_message(chat_with(agent), agent, "Work"));
    }
    const Json last = tasks.back();
    tasks.pop_back();
    for (const Json& task : tasks)
        wait_for_first_step(task);
    EXPECT_EQ(call_workspace("task", {{"id", last["id"]}})["status"], "queued");

    base::write_file(claude.program().parent_path() / "gate", "");
    tasks.push_back(last);
    for (const Json& task : tasks)
        EXPECT_EQ(wait_for_end(task)["output"], "Done");
}

}  // namespace
