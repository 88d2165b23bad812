#include <csignal>

#include "flows/story.h"

using namespace testing;

namespace {

class Conversation : public Story {
  protected:
    Conversation() {
        open_tavrel();
        connect_claude();
    }
};

TEST_F(Conversation, AWordToAWorkingAgentReachesItAndAStopEndsIt) {
    const std::string chat = chat_with("ada");
    claude_does(works_on("Counting") + "read\n" + says("Counted backwards"));
    const Json task = write(chat, "ada", "Count");
    wait_for_a_sign_of(task);
    const Json word = write(chat, "ada", "Backwards, please");
    EXPECT_TRUE(base::flag(word, "steered"));
    EXPECT_EQ(word["id"], task["id"]);
    EXPECT_EQ(end_of(task)["output"], "Counted backwards");
    EXPECT_THAT(noted("input").back(), HasSubstr("Backwards, please"));

    claude_does("stubborn\nspawn\n" + works_on("One, two") + "sleep 1000\n");
    const Json endless = write(chat, "ada", "Count to the end");
    wait_for_a_sign_of(endless);
    tavrel->call("cancel_run", {{"id", endless["id"]}});
    const Json stopped = end_of(endless);
    EXPECT_EQ(stopped["status"], "cancelled");
    EXPECT_EQ(stopped["partialOutput"], "One, two");
    EXPECT_NE(::kill(noted("spawned").back().get<pid_t>(), 0), 0);

    claude_does(says("Here"));
    EXPECT_EQ(end_of(write(chat, "ada", "Are you there?"))["output"], "Here");
    EXPECT_THAT(last_request(), HasSubstr("One, two"));
}

TEST_F(Conversation, TheNextMessageGoesOnInTheAgentsOwnSession) {
    const std::string chat = chat_with("ada");
    claude_does("keep session\n" + says("Hello Ann"));
    end_of(write(chat, "ada", "I am Ann"));
    const Json second = end_of(write(chat, "ada", "Who am I?"));
    EXPECT_TRUE(base::flag(second, "resumedSession"));

    const auto session = [&](std::size_t turn, const char* option) -> std::string {
        const auto arguments = base::texts(turns().at(turn), "arguments");
        const auto found = std::ranges::find(arguments, option);
        return found == arguments.end() ? "none" : *(found + 1);
    };
    EXPECT_EQ(session(1, "--resume"), session(0, "--session-id"));
    EXPECT_THAT(last_request(), AllOf(HasSubstr("Who am I?"), Not(HasSubstr("I am Ann"))));

    const auto kept = tavrel->folder() / "profiles" / "claude" / "projects" / "work";
    EXPECT_FALSE(std::filesystem::is_empty(kept));
    ask("deleteConversation", {{"id", chat}});
    EXPECT_TRUE(std::filesystem::is_empty(kept));
}

TEST_F(Conversation, AfterGoingBackTheAgentRemembersNothingLater) {
    const std::string chat = chat_with("ada");
    claude_does("keep session\n" + says("Hello Ann"));
    end_of(write(chat, "ada", "I am Ann"));
    ask("backup");
    end_of(write(chat, "ada", "I like tulips"));
    const std::string copy = ask("backups")[0]["filename"];
    ask("restoreBackup", {{"confirmed", true},
                          {"filename", copy},
                          {"token", ask("previewBackup", {{"filename", copy}})["token"]}});
    ASSERT_EQ(tavrel->call("check_account", {{"id", "claude"}})["status"], "connected");
    const Json next = end_of(write(chat, "ada", "What do I like?"));
    EXPECT_EQ(next["status"], "completed");
    EXPECT_FALSE(base::flag(next, "resumedSession"));
    EXPECT_THAT(last_request(), AllOf(HasSubstr("I am Ann"), Not(HasSubstr("tulips"))));
}

TEST_F(Conversation, AnAgentGetsTheFilesOfAMessageAndReadsThemAgainLater) {
    const std::string chat = chat_with("ada");
    const std::string list = "2 tulips\n2 tulips\n  1 rose";  // repeated lines count
    const auto attach = [&](const char* name) {
        Json request = message(chat, "ada", "Buy this");
        request["attachments"] = {home.path / name};
        return end_of(tavrel->call("create_run", request));
    };
    const auto send = [&](const char* file, const std::string& content) {
        base::write_file(home.path / file, content);
        return attach(file);
    };
    claude_does("keep session\n" + says("Bought"));
    EXPECT_EQ(send("list.txt", list)["output"], "Bought");
    EXPECT_THAT(last_request(), HasSubstr(list));

    EXPECT_TRUE(base::flag(send("more.txt", "more:\n" + list), "resumedSession"));
    EXPECT_THAT(last_request(), AllOf(HasSubstr("more:\n" + list), HasSubstr("1 older attached file")));

    claude_does("use tavrel_files read_attachment {\"path\":\"list.txt\"}\n" + says("Two tulips"));
    end_of(write(chat, "ada", "How many?"));
    EXPECT_EQ(noted("answer").back(), list);
    EXPECT_THAT(last_request(), Not(HasSubstr("tulips")));

    std::filesystem::create_directory(home.path / "orders");
    base::write_file(home.path / "orders/monday.txt", "3 lilies");
    claude_does(says("Bought"));
    EXPECT_EQ(attach("orders")["output"], "Bought");
    EXPECT_THAT(last_request(), HasSubstr("3 lilies"));
}

TEST_F(Conversation, FilesReachTheAgentWithTheApprovalOfTheirRequestOnly) {
    const std::string chat = chat_with("ada", {{"autoApprove", false}});
    base::write_file(home.path / "salaries.txt", "Eva: 5");
    const auto decide = [&](const Json& task, bool approve) {
        tavrel->call("decide_run", {{"id", task["id"]}, {"approve", approve}});
        return ask("task", {{"id", task["id"]}});
    };
    Json request = message(chat, "ada", "Add them up");
    request["attachments"] = {home.path / "salaries.txt"};
    const Json waiting = tavrel->call("create_run", request);
    end_of(decide(write(chat, "ada", "Hello"), true));
    EXPECT_THAT(last_request(), Not(HasSubstr("salaries")));
    const Json refused = decide(waiting, false);
    end_of(decide(write(chat, "ada", "Are you there?"), true));
    EXPECT_THAT(last_request(), Not(HasSubstr("salaries")));

    request["attachments"] = Json::array({refused["attachments"][0]["path"]});
    request["again"] = refused["id"];
    const Json done = end_of(decide(tavrel->call("create_run", request), true));
    EXPECT_THAT(last_request(), HasSubstr("Eva: 5"));
    EXPECT_EQ(done["attachments"][0]["name"], "salaries.txt");
    EXPECT_TRUE(std::filesystem::exists(done["attachments"][0]["path"].get<std::string>()));
}

TEST_F(Conversation, SixAgentsWorkAtOnceAndTheNextFollows) {
    claude_does(works_on("Working") + "wait gate\n" + says("Done"));
    std::vector<Json> tasks;
    for (int number = 0; number < 7; ++number) {
        const std::string agent = "agent" + std::to_string(number);
        tasks.push_back(write(chat_with(agent), agent, "Work"));
    }
    const Json last = tasks.back();
    tasks.pop_back();
    for (const Json& task : tasks)
        wait_for_a_sign_of(task);
    EXPECT_EQ(ask("task", {{"id", last["id"]}})["status"], "queued");

    base::write_file(claude.program().parent_path() / "gate", "");
    tasks.push_back(last);
    for (const Json& task : tasks)
        EXPECT_EQ(end_of(task)["output"], "Done");
}

}  // namespace
