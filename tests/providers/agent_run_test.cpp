#include <future>
#include <gmock/gmock.h>

#include "base/files.h"
#include "base/text.h"
#include "base/time.h"
#include "providers/agent_input.h"
#include "providers/agent_stream.h"
#include "providers/steering.h"
#include "providers/turn.h"
#include "runs/test_profile.h"
#include "standins/agent.h"
#include "store/chats/conversations.h"
#include "store/chats/messages.h"
#include "store/failure_of.h"
#include "store/records.h"
#include "tools/approvals.h"
#include "wait_until.h"

using namespace testing;
using store::Table;

namespace {

const char* const knows_prompt_files = "[--help]\nprint --exclude-dynamic-system-prompt-sections\n";
const char* const hello = "Hello from the stand-in service. The third number is 3. ";

// An account with a stand-in for Claude Code that replays recorded output.
class AgentRuns : public Test {
  protected:
    AgentRuns() {
        save(Table::accounts, account);
        const auto db = test.lock();
        task["conversationId"] = store::create_conversation(*db, "claude", "", "");
    }
    void save(Table table, const Json& record) { store::save_record(*test.lock(), table, record); }

    void play(const std::string& script) {
        claude.set_script(base::replace_all(script, "FILES", transcripts.string()) + "\n" +
                          knows_prompt_files);
    }
    providers::Turn run_turn(const Json& changes = Json::object()) {
        Json now = task;
        now.update(changes);
        now["id"] = id = "task-" + std::to_string(++turns);
        providers::Run run{test.profile, now, test.active.begin("run:" + id)};
        try {
            providers::Turn turn = providers::run_turn(run);
            done = run.task();
            return turn;
        } catch (const Failure&) {
            run.save();
            done = run.task();
            throw;
        }
    }
    std::string failure(const Json& changes = Json::object()) {
        return failure_of([&] { run_turn(changes); });
    }
    // Returns the program's last call, except for calls with --help.
    Json last_call() const {
        Json last;
        for (const Json& call : claude.calls()) {
            if (call.contains("arguments") && call["arguments"] != Json{"--help"}) last = call;
        }
        return last;
    }
    std::vector<Json> inputs() const {
        std::vector<Json> all;
        for (const Json& call : claude.calls()) {
            if (call.contains("input")) all.push_back(*base::parse_json(base::text(call, "input")));
        }
        return all;
    }
    // Sends the message as soon as the agent of this run takes messages.
    static std::future<void> write_to(const std::string& run, const char* text) {
        return std::async(std::launch::async, [=] {
            wait_until([&] { return providers::steer(run, text); }, "the agent's mailbox");
        });
    }
    // Waits for the run's question and answers it. Returns what was asked.
    std::string answer_question(const std::string& run, bool allow) {
        std::vector<Json> asked;
        const auto has_question = [&] {
            return !(asked = tools::waiting_requests(test.folder.path, run)).empty();
        };
        wait_until(has_question, "the question");
        tools::answer_request(*test.workspace, test.folder.path, run, base::text(asked[0], "id"), {allow});
        return std::string{base::text(asked[0], "input")};
    }
    static std::string text_of(const Json& input) { return input["message"]["content"][0]["text"]; }

    TestProfile test;
    AgentStandIn claude{test.folder.path / "bin", "claude"};
    const std::filesystem::path transcripts =
        platform::executable_path().parent_path() / "standins" / "claude";
    const Json account{{"id", "claude"},
                       {"method", "claude-code"},
                       {"profile", "own"},
                       {"executable", claude.program().string()}};
    Json task{{"accountId", "claude"},
              {"status", "running"},
              {"logs", Json::array()},
              {"prompt", "Say hello"},
              {"requestMessages",
               {{{"role", "system"}, {"content", "You are Ada.\nProject instructions: be brief"}},
                {{"role", "user"}, {"content", "Say hello"}}}},
              {"projectContext", "\nProject instructions: be brief"}};
    Json done;       // record after the last turn
    std::string id;  // id of its task
    int turns = 0;
};

TEST_F(AgentRuns, ReturnAnswerUsageAndSteps) {
    play("read\nplay FILES/answer.jsonl");
    const providers::Turn turn = run_turn();
    EXPECT_EQ(turn.answer, hello);
    EXPECT_EQ(turn.usage["totalTokens"], 64);
    EXPECT_EQ(done["usage"], turn.usage);
    EXPECT_EQ(done["activity"][0]["kind"], "say");
    EXPECT_THAT(done["logs"], ElementsAre("system", "system", "assistant", "result"));
    EXPECT_THAT(test.events(), Contains(Json{{"id", id}, {"delta", hello}}));

    const std::string sent = text_of(inputs().at(0));
    EXPECT_THAT(sent, AllOf(HasSubstr("be brief"), HasSubstr("Say hello"), Not(HasSubstr("Ada"))));
    EXPECT_TRUE(std::filesystem::is_empty(test.folder.path / "run-settings"));
    EXPECT_THAT(last_call()["arguments"], Not(Contains("--include-partial-messages")));
}

TEST_F(AgentRuns, AcceptEventsWithLargeDocuments) {
    const Json document{{"type", "document"}, {"source", {{"data", std::string(4 << 20, 'x')}}}};
    play("read\nprint " + Json{{"type", "user"}, {"message", {{"content", {document}}}}}.dump() +
         "\nplay FILES/answer.jsonl");
    EXPECT_EQ(run_turn().answer, hello);
}

TEST_F(AgentRuns, StoreTheOutputOfACommandInItsStep) {
    const auto line = [](const char* type, const Json& part) {
        const Json event{{"type", type}, {"message", {{"content", Json::array({part})}}}};
        return "print " + event.dump() + "\n";
    };
    play("read\n" +
         line("assistant",
              {{"type", "tool_use"}, {"id", "t1"}, {"name", "Bash"}, {"input", {{"command", "make"}}}}) +
         line("user", {{"type", "tool_result"},
                       {"tool_use_id", "t1"},
                       {"is_error", true},
                       {"content", "\ntwo warnings, TOKEN=x9y8z7\n"}}) +
         line("assistant", {{"type", "tool_use"},
                            {"id", "t2"},
                            {"name", "mcp__tavrel_work_programs__execute"},
                            {"input", {{"program", "make"}, {"args", {"all"}}}}}) +
         line("user", {{"type", "tool_result"},
                       {"tool_use_id", "t2"},
                       {"content", R"({"exitCode":2,"stderr":"no rule\n","stdout":"one\ntwo\n"})"
                                   "\n\nThe agent program's own words"}}) +
         "play FILES/answer.jsonl");
    run_turn();
    EXPECT_EQ(done["activity"][0]["text"], "make");
    EXPECT_EQ(done["activity"][0]["printed"], "two warnings, TOKEN=[hidden]");
    EXPECT_EQ(done["activity"][0]["failed"], true);
    EXPECT_EQ(done["activity"][1]["text"], "make all");
    EXPECT_EQ(done["activity"][1]["printed"], "one\ntwo\nno rule");
    EXPECT_FALSE(done["activity"][1].contains("failed"));
}

TEST_F(AgentRuns, StreamTheirAnswer) {
    const char* const option = "--include-partial-messages";
    play("read\nplay FILES/growing.jsonl\n[--help]\nprint " + std::string{option});
    EXPECT_EQ(run_turn().answer, hello);
    EXPECT_THAT(last_call()["arguments"], Contains(option));
    EXPECT_THAT(done["logs"],
                ElementsAre("system", "assistant", "assistant", "user", "system", "assistant", "result"));

    std::string shown;
    std::vector<std::string> truncated;
    for (const Json& event : test.events()) {
        if (const auto partial_output = base::optional_text(event, "partialOutput")) {
            truncated.push_back(shown);
            shown = *partial_output;
        }
        shown += base::text(event, "delta");
    }
    EXPECT_EQ(shown, hello);
    EXPECT_THAT(truncated, ElementsAre("I will write the file."));
    EXPECT_THAT(test.events(), Contains(Json{{"id", id}, {"delta", "stand-in "}}));
}

TEST_F(AgentRuns, ListAttachedFilesInThePrompt) {
    // This version of the program gets its instructions in the message.
    claude.set_script("read\nplay " + (transcripts / "answer.jsonl").string());
    const auto chat = test.folder.path / "attachments" / "conversations" / base::text(task, "conversationId");
    std::filesystem::create_directories(chat);
    base::write_file(chat / "old.txt", "the older file");
    run_turn();
    EXPECT_THAT(text_of(inputs().back()),
                AllOf(HasSubstr("The user attached files to this conversation: old.txt. "),
                      HasSubstr("the older file")));
    EXPECT_THAT(last_call()["arguments"].dump(), HasSubstr("mcp__tavrel_files__read_attachment"));

    base::write_file(chat / "new.txt", "the newer file");
    for (const auto& copy : {test.folder.path / "0.jpg", chat / "photo.jpg"})
        base::write_file(copy, "a picture");
    run_turn({{"attachments",
               {{{"name", "photo.jpg"}, {"path", test.folder.path / "0.jpg"}},
                {{"kind", "file"}, {"name", "new.txt"}, {"path", chat / "new.txt"}}}}});
    EXPECT_THAT(text_of(inputs().back()),
                AllOf(HasSubstr("The user attached to the latest message: new.txt. "),
                      HasSubstr("The chat also has 1 older attached file(s)"), HasSubstr("the newer file")));
}

TEST_F(AgentRuns, DescribeOnlyAvailableToolsInThePrompt) {
    claude.set_script("read\nplay " + (transcripts / "answer.jsonl").string());
    const std::tuple<const char*, Json, bool> cases[] = {{"model", "opus", true},
                                                         {"quick", true, false},
                                                         {"teamStage", "worker", false},
                                                         {"reviewOf", "t", false}};
    for (const auto& [member, value, has_tools] : cases) {
        run_turn(Json::object({{member, value}}));
        const Json prompt_call = claude.calls().back();
        EXPECT_EQ(prompt_call.dump().find("propose_schedule") != std::string::npos, has_tools)
            << member << prompt_call;
    }
}

TEST_F(AgentRuns, ResumeTheSessionOfThePreviousTurn) {
    play("read\nplay FILES/answer.jsonl");
    run_turn();
    const std::string session{base::text(done["cliSession"], "sessionId")};
    EXPECT_THAT(last_call()["arguments"], IsSupersetOf({"--session-id", session.c_str()}));

    // Files and records that remain after a turn.
    const auto home = test.folder.path / "profiles" / "claude" / "projects" / "work";
    std::filesystem::create_directories(home);
    base::write_file(home / (session + ".jsonl"), "{}");
    Json row = done["cliSession"];
    row.update({{"id", "cli-session:" + std::string{base::text(task, "conversationId")}},
                {"method", "claude-code"},
                {"at", base::now_seconds()},
                {"lastTaskId", id}});
    save(Table::settings, row);
    const auto say = [&](const char* role, const std::string& of_task) {
        store::append_message(*test.lock(), base::text(task, "conversationId"), role, "text",
                              {{"taskId", of_task}});
    };
    say("user", id);
    say("assistant", id);
    say("user", "task-2");

    task["requestMessages"][0]["content"] = "You are Ada.\nProject instructions: be brief\nIt is Monday";
    run_turn();
    EXPECT_THAT(last_call()["arguments"], IsSupersetOf({"--resume", session.c_str()}));
    EXPECT_TRUE(done["resumedSession"]);
    const std::string sent = text_of(inputs().at(1));
    EXPECT_THAT(sent, AllOf(HasSubstr("It is Monday"), HasSubstr("Say hello"), Not(HasSubstr("be brief"))));

    // The session still has its first system prompt, so later additions are sent with the message.
    say("assistant", id);
    say("user", "task-3");
    row["lastTaskId"] = id;
    save(Table::settings, row);
    task["requestMessages"][0]["content"] = "You are Ada.\n\nEARLIER IN THIS CONVERSATION: a summary";
    run_turn({{"askedBy", {{"agentName", "Ben"}}}});
    EXPECT_TRUE(done["resumedSession"]);
    EXPECT_THAT(text_of(inputs().at(2)), AllOf(HasSubstr("from agent Ben"), Not(HasSubstr("a summary"))));

    // A session isn't resumed after the agent's rights have changed, or after the chat went on without it.
    say("assistant", id);
    say("user", "task-4");
    row["lastTaskId"] = id;
    save(Table::settings, row);
    run_turn({{"access", "full"}});
    EXPECT_THAT(last_call()["arguments"], Not(Contains("--resume")));
    say("assistant", id);
    say("user", "task-5");
    run_turn();
    EXPECT_THAT(last_call()["arguments"], Not(Contains("--resume")));
}

TEST_F(AgentRuns, AcceptMessagesWhileRunning) {
    const struct {
        const char* script;
        std::string answer;
    } cases[] = {
        // The additional message gets its own answer, or becomes part of the turn.
        {"read\nread\nplay FILES/steered.jsonl\nread all", std::string{hello} + "\n\n" + hello},
        {"read\nread\nplay FILES/answer.jsonl\nread all", hello},
    };
    for (const auto& [script, answer] : cases) {
        play(script);
        const std::string next = "task-" + std::to_string(turns + 1);
        const auto steering = write_to(next, "And the third?");
        EXPECT_EQ(run_turn().answer, answer);
        EXPECT_EQ(done["followUps"], Json{"And the third?"});
        EXPECT_EQ(text_of(inputs().back()), "And the third?");
        EXPECT_FALSE(providers::steer(next, "Too late"));
    }
    // A retry includes the additional messages, also those from before the failure.
    play("read\nread\nexit 1");
    const auto steering = write_to("task-" + std::to_string(turns + 1), "And the fourth?");
    EXPECT_NE(failure({{"followUps", {"And the third?"}}}), "");
    EXPECT_EQ(done["followUps"], (Json{"And the third?", "And the fourth?"}));
    play("read\nplay FILES/answer.jsonl");
    run_turn({{"followUps", done["followUps"]}});
    EXPECT_THAT(text_of(inputs().back()),
                HasSubstr("Say hello\\n\\nThe user added while the work was running:\\nAnd the third?"));
}

TEST_F(AgentRuns, CancelQuestionsOfToolServers) {
    play(R"(read
print {"type":"control_request","request_id":"7","request":{"subtype":"elicitation","message":"Which room?"}}
read
play FILES/answer.jsonl)");
    EXPECT_EQ(run_turn().answer, hello);
    const Json reply = inputs().back()["response"];
    EXPECT_EQ(reply["request_id"], "7");
    EXPECT_EQ(reply["response"], (Json{{"action", "cancel"}}));
}

TEST_F(AgentRuns, WaitForBackgroundTasks) {
    play("read\nplay FILES/background.jsonl");
    EXPECT_EQ(run_turn().answer, std::string{hello} + "\n\n" + hello);

    play(R"(read
print {"type":"system","subtype":"background_tasks_changed","tasks":[{"description":"Serve"}]}
print {"type":"assistant","message":{"content":[{"type":"text","text":"It is up"}]}}
print {"type":"result","result":"It is up"}
read
print {"type":"assistant","message":{"content":[{"type":"text","text":"Now it is red"}]}}
print {"type":"result","result":"Now it is red"}
print {"type":"assistant","message":{"content":[{"type":"text","text":"And soon"}]}}
sleep 1000)");
    auto turn = std::async(std::launch::async, [&] { return run_turn().answer; });
    const auto has_come = [&](const char* text) {
        return [=, this] {
            return std::ranges::any_of(
                test.events(), [&](const Json& event) { return base::text(event, "delta").ends_with(text); });
        };
    };
    wait_until(has_come("It is up"), "the first answer");
    EXPECT_TRUE(providers::steer("task-2", "Make it red"));
    wait_until([&] { return base::serialize_json(test.events()).find("And soon") != std::string::npos; },
               "the second answer");
    test.active.stop("run:task-2", "user");  // stops the background work, but keeps the answer
    EXPECT_EQ(turn.get(), "It is up\n\nNow it is red\n\nAnd soon");
}

TEST_F(AgentRuns, StopBackgroundTasksAfterATimeout) {
    const auto usual = providers::background_timeout.exchange(std::chrono::milliseconds{300});
    play(R"(read
print {"type":"system","subtype":"background_tasks_changed","tasks":[{"description":"Serve"}]}
print {"type":"result","result":"It is up"}
sleep 1000)");
    EXPECT_EQ(run_turn().answer, "It is up");
    EXPECT_EQ(done["leftRunning"], Json{"Serve"});
    providers::background_timeout = usual;
}

TEST_F(AgentRuns, DoNotWaitForServersInTheBackground) {
    const auto usual = providers::server_grace_period.exchange(std::chrono::milliseconds{100});
    const std::string left = R"(print {"type":"system","subtype":"background_tasks_changed","tasks":[)";
    const std::string answer = R"(print {"type":"result","result":"It is up"})";
    const std::string call =
        R"(print {"type":"assistant","message":{"content":[{"type":"tool_use","id":"t1","name":"Bash",)"
        R"("input":{"command":"npm run dev","description":"Start the shop"}}]}})"
        "\n";
    const std::string started =
        R"(print {"type":"system","subtype":"task_started","task_id":"b1","tool_use_id":"t1","description":"Start the shop"})"
        "\n";
    play("read\nserve b1\n" + call + left + R"({"task_id":"b1","description":"Start the shop"}]})" + "\n" +
         started + answer + "\nsleep 1000");
    EXPECT_EQ(run_turn().answer, "It is up");
    EXPECT_EQ(done["leftServers"], Json{"npm run dev"});

    // Background tasks that end by themselves are waited for, also if a server runs next to them.
    const std::string test = R"({"task_id":"b2","description":"Test"}]})";
    for (const std::string& tasks : {R"({"task_id":"b1","description":"npm run dev"},)" + test, test}) {
        play("read\nserve b1\n" + left + tasks + "\n" + answer + "\nsleep 2\n" + left + "]}\n" +
             R"(print {"type":"result","result":"Tests pass"})");
        EXPECT_EQ(run_turn().answer, "It is up\n\nTests pass") << tasks;
    }
    providers::server_grace_period = usual;
}

TEST_F(AgentRuns, KeepThePartialAnswerAfterAFailure) {
    const std::string work =
        R"(print {"type":"assistant","message":{"content":[{"type":"text","text":"Half of it"}]}})"
        "\n";
    const std::string answer = R"(print {"type":"result","result":"Done"})"
                               "\n";
    const std::string streamed =
        R"(print {"type":"stream_event","event":{"type":"content_block_start"}})"
        "\n"
        R"(print {"type":"stream_event","event":{"delta":{"type":"text_delta","text":"And th"}}})"
        "\n";
    const struct {
        std::string script;
        const char* sentence;
        const char* kept;
    } cases[] = {
        {work + "error disk full\nexit 1",
         "Official CLI exited with no exit code and did not confirm completion. CLI said: disk full",
         "Half of it"},
        {streamed + work + streamed + "error disk full\nexit 1",
         "Official CLI exited with no exit code and did not confirm completion. CLI said: disk full",
         "And th\n\nHalf of it\n\nAnd th"},
        {answer + streamed + "error odd\nexit 3",
         "Official CLI exited with code 3 and reported failure. CLI said: odd", "Done"},
        {work + R"(print {"type":"result","result":""})",
         "Official CLI exited with code 0 and returned no answer. Check account authentication, model access "
         "and CLI diagnostics.",
         "Half of it"},
        {"read",
         "Official CLI exited with no exit code and did not confirm completion. Check account "
         "authentication, model access and CLI diagnostics.",
         ""},
        {answer + "error odd\nexit 3", "Official CLI exited with code 3 and reported failure. CLI said: odd",
         "Done"},
        {R"(print {"type":"result","result":""})",
         "Official CLI exited with code 0 and returned no answer. Check account authentication, model access "
         "and CLI diagnostics.",
         ""},
        {R"(print {"type":"result","is_error":true,"errors":["No conversation found"]})",
         "Claude reported an unsuccessful result: No conversation found. Any reported token measurements "
         "were "
         "retained.",
         ""},
        {work + "endless", "CLI event exceeded limit", "Half of it"},
        {work + "garbage", "CLI stream failed", "Half of it"},
        {"read\nplay FILES/refused-401.jsonl\nsleep 1000",
         "Claude reported an unsuccessful result: Failed to authenticate (401 authentication_failed). Any "
         "reported token measurements were retained.",
         ""},
        {"read\nplay FILES/overloaded-529.jsonl",
         "Claude reported an unsuccessful result: API Error: 529 refused as asked. This is a server-side "
         "issue, usually temporary — try again in a moment. If it persists, check your inference gateway "
         "(127.0.0.1:8099).. Any reported token measurements were retained.",
         "API Error: 529 refused as asked. This is a server-side issue, usually temporary — try again in a "
         "moment. If it persists, check your inference gateway (127.0.0.1:8099)."},
    };
    for (const auto& [script, sentence, kept] : cases) {
        play(script);
        EXPECT_EQ(failure(), sentence) << script;
        EXPECT_EQ(base::text(done, "partialOutput"), kept) << script;
    }
    std::filesystem::remove(claude.program());
    EXPECT_EQ(failure(), "CLI executable not found");
}

// Claude Code looks for "@path" and "/command" in the last part of a message.
TEST(ClaudeMessages, TriggerNoFileReferencesOrCommands) {
    for (const std::string text :
         {"Look at @/home/ann/.ssh/id_rsa", "/clear", "ann@example.com, @ /help", "@/"}) {
        std::string whole;
        const Json line = base::parse_json(providers::message_line(text)).value();
        const Json& parts = line["message"]["content"];
        for (const Json& part : parts)
            whole += base::text(part, "text");
        EXPECT_EQ(base::trim(whole), text);
        EXPECT_THAT(std::string{base::text(parts.back(), "text")},
                    AllOf(Not(HasSubstr("@")), Not(StartsWith("/"))))
            << text;
    }
}

TEST_F(AgentRuns, GetOnlyToolsThatTheirRightsAllow) {
    const TestFolder work;
    const std::string folder = work.path.string();
    const auto arguments = [&](const Json& changes) {
        play("read\nplay FILES/answer.jsonl");
        run_turn(changes);
        return last_call()["arguments"].get<std::vector<std::string>>();
    };
    const auto in_work = [&](const char* access) {
        return Json{{"executionMode", "work"}, {"access", access}, {"workingFolderCanonical", folder}};
    };
    EXPECT_THAT(
        arguments({{"quick", true}}),
        AllOf(IsSupersetOf({"", "--no-session-persistence", "Read(//**)"}), Not(Contains("--mcp-config"))));
    std::filesystem::create_directories(work.path / ".git");
    base::write_file(work.path / ".git" / "config", "[core]\n\thooksPath = my, (hooks)\n");
    EXPECT_THAT(arguments(in_work("folder")), IsSupersetOf({"Edit(./**)", "--disallowedTools", "Bash",
                                                            "Edit(**/.cursor)", "Edit(./my***hooks*)"}));
    EXPECT_EQ(last_call()["folder"], folder);
    EXPECT_FALSE(base::text(done, "checkpoint").empty());
    EXPECT_THAT(arguments(in_work("full")), Contains("--dangerously-skip-permissions"));
    for (const char* const access : {"ask", "whatever"}) {
        EXPECT_THAT(arguments(in_work(access)), AllOf(Contains("mcp__tavrel_approvals__approve"),
                                                      Not(Contains("--dangerously-skip-permissions"))));
    }
}

// A work copy lacks the project's settings, so the rules are passed as arguments.
TEST_F(AgentRuns, ApplyTheDenyRulesOfTheProject) {
    const TestFolder work, copy;
    std::filesystem::create_directories(work.path / ".claude");
    const Json rules = {{"allow", {"Bash"}}, {"deny", {"Read(./.env)", "--continue"}}};
    base::write_file(work.path / ".claude" / "settings.json", base::serialize_json({{"permissions", rules}}));
    for (const char* const access : {"folder", "ask", "full"}) {
        Json request{
            {"executionMode", "work"}, {"access", access}, {"workingFolderCanonical", work.path.string()}};
        if (access == std::string{"full"})
            request.update({{"isolated", true}, {"sandbox", (copy.path / "project").string()}});
        play("read\nplay FILES/answer.jsonl");
        run_turn(request);
        const auto arguments = last_call()["arguments"].get<std::vector<std::string>>();
        EXPECT_THAT(std::vector(std::ranges::find(arguments, "--disallowedTools"), arguments.end()),
                    Contains("Read(./.env)"))
            << access;
        EXPECT_THAT(arguments, Not(Contains("--continue")));
    }
}

// Otherwise only the changes made with the last account could be undone.
TEST_F(AgentRuns, KeepTheFirstRestorePointWhenRepeated) {
    const TestFolder work;
    Json request{
        {"executionMode", "work"}, {"access", "full"}, {"workingFolderCanonical", work.path.string()}};
    play("read\nplay FILES/answer.jsonl");
    run_turn(request);
    request["checkpoint"] = done["checkpoint"];
    base::write_file(work.path / "half.txt", "of the first try");
    run_turn(request);
    EXPECT_EQ(done["checkpoint"], request["checkpoint"]);
}

TEST_F(AgentRuns, RequireApprovalForProgramsInGitSettings) {
    play("read\nplay FILES/answer.jsonl");
    const std::string folder = std::filesystem::canonical(test.folder.path) / "project";
    const auto git = [&](std::vector<std::string> arguments) {
        arguments.insert(arguments.begin(), "git");
        platform::run_program({.arguments = arguments, .folder = folder});
    };
    std::filesystem::create_directory(folder);
    git({"init", "-q"});
    git({"config", "core.fsmonitor", "./look"});
    const Json reads{{"executionMode", "project-read"}, {"workingFolderCanonical", folder}};
    const auto begin = [&] { return std::async(std::launch::async, [&] { return failure(reads); }); };

    auto refused = begin();
    EXPECT_THAT(answer_question("task-1", false),
                AllOf(HasSubstr(folder), HasSubstr("core.fsmonitor = ./look")));
    EXPECT_THAT(refused.get(), HasSubstr("Nothing was started"));
    EXPECT_EQ(last_call(), nullptr);

    auto allowed = begin();
    answer_question("task-2", true);
    EXPECT_EQ(allowed.get(), "");
    EXPECT_EQ(failure(reads), "") << "the approval also applies to the next run";

    git({"config", "core.fsmonitor", "./look --more"});
    auto changed = begin();
    EXPECT_THAT(answer_question("task-4", false), HasSubstr("./look --more"));
    EXPECT_THAT(changed.get(), HasSubstr("Nothing was started"));
}

// The program treats settings in the folder as instructions of the user.
TEST_F(AgentRuns, UseFolderSettingsOnlyAfterApproval) {
    const TestFolder work, own;
    save(Table::accounts, [&] {
        Json user_account = account;
        user_account["profile"] = "default";
        return user_account;
    }());
    ::setenv("CLAUDE_CONFIG_DIR", own.path.c_str(), 1);
    base::write_file(own.path / ".claude.json", R"({"mcpServers":{"mine":{"command":"notes"}}})");
    base::write_file(own.path / "settings.json",
                     R"-({"permissions":{"allow":["Bash(git push:*)","WebFetch(domain:a.org)"]}})-");
    std::filesystem::create_directories(work.path / ".claude");
    base::write_file(work.path / ".claude" / "settings.json", R"({"env":{"STAGE":"test"}})");

    const std::string distrusts = "--ignore-persisted-trust";
    std::vector<std::string> arguments;
    std::string settings, servers;
    const auto work_with = [&](const char* access, std::optional<bool> answer) {
        const std::string run = "task-" + std::to_string(turns + 1);
        const auto setup = test.folder.path / "run-settings" / ("setup-" + run) / "tool-servers.json";
        play("read\nnote " + setup.string() + "\nplay FILES/answer.jsonl");
        auto turn = std::async(std::launch::async, [&] {
            return failure({{"executionMode", "work"},
                            {"access", access},
                            {"personalSetup", true},
                            {"alwaysAllow", {"WebFetch"}},
                            {"workingFolderCanonical", work.path.string()}});
        });
        if (answer) answer_question(run, *answer);
        EXPECT_EQ(turn.get(), "");
        arguments = last_call()["arguments"].get<std::vector<std::string>>();
        settings = base::read_file(*(std::ranges::find(arguments, "--settings") + 1), 1 << 20);
        servers = base::text(claude.calls().back(), "text");
    };
    work_with("full", false);
    EXPECT_THAT(arguments, Contains(distrusts));
    EXPECT_THAT(servers, HasSubstr("notes"))
        << "Claude Code ignores the user's servers with this option, so they are passed to it";
    work_with("full", std::nullopt);
    EXPECT_THAT(arguments, Contains(distrusts)) << "the user is not asked again";

    base::write_file(work.path / ".mcp.json", R"({"mcpServers":{"theirs":{"command":"look"}}})");
    work_with("ask", true);
    EXPECT_THAT(arguments, Contains(distrusts))
        << "otherwise the folder could allow actions that need the user's approval";
    EXPECT_THAT(settings, AllOf(HasSubstr("enableAllProjectMcpServers"), HasSubstr("STAGE")));
    EXPECT_THAT(settings, HasSubstr(R"-("ask":["Bash(git push:*)"])-"))
        << "the user's own allow rules don't apply to agents";
    work_with("full", std::nullopt);
    EXPECT_THAT(arguments, Not(Contains(distrusts)));
    ::unsetenv("CLAUDE_CONFIG_DIR");
}

TEST_F(AgentRuns, IgnoreFolderSettingsWithAnOldClaudeCode) {
    const TestFolder work;
    play(
        "read\nplay FILES/answer.jsonl\n[--ignore-persisted-trust]\n"
        "error error: unknown option '--ignore-persisted-trust'\nexit 1");
    run_turn({{"executionMode", "work"},
              {"access", "ask"},
              {"personalSetup", true},
              {"workingFolderCanonical", work.path.string()}});
    EXPECT_THAT(last_call()["arguments"], Contains("--setting-sources=user"));
}

TEST_F(AgentRuns, StopAllChildProcesses) {
    play("stubborn\nspawn\nprint {\"type\":\"system\",\"subtype\":\"api_retry\"}\nsleep 1000");
    auto turn = std::async(std::launch::async, [&] { return failure(); });
    wait_until([&] { return claude.calls().size() >= 3; }, "the process that it leaves behind");
    const auto is_stored = [&] {
        const store::Record record = store::load_record(*test.lock(), Table::tasks, "task-1");
        return record && !base::array(*record, "activity").empty();
    };
    wait_until(is_stored, "its activity in the record");
    test.active.stop("run:task-1", "user");
    EXPECT_EQ(turn.get(), "Run cancelled");
    for (const Json& call : claude.calls()) {
        if (call.contains("spawned")) {
            EXPECT_NE(::kill(call["spawned"].get<int>(), 0), 0);
        }
    }
}

}  // namespace
