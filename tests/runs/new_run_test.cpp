#include "runs/new_run.h"

#include <gmock/gmock.h>

#include "accounts/limits.h"
#include "base/files.h"
#include "platform/folders.h"
#include "providers/steering.h"
#include "restore_points/restore_points.h"
#include "runs/approval_check.h"
#include "runs/attachments.h"
#include "runs/continuation.h"
#include "runs/decision.h"
#include "runs/test_profile.h"
#include "store/chats/conversations.h"
#include "store/chats/messages.h"
#include "store/chats/organization.h"
#include "store/failure_of.h"
#include "store/records.h"
#include "wait_until.h"

using namespace runs;
using store::Table;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

class NewRuns : public testing::Test {
  protected:
    NewRuns() {
        base::make_private_folder(platform::home_folder() / "Documents");  // agents' folders are made there
        add_account("claude", {{"method", "claude-code"}, {"profile", "own"}});
        add_account("local", {{"method", "ollama"}, {"models", {"small"}}});
        add_account("service", {{"method", "api"}});
        add_account("away", {{"method", "claude-code"}, {"status", "disconnected"}});
        chat = store::create_conversation(*test.lock(), "claude", "", "");
    }
    void add_account(const char* id, Json account) {
        account.emplace("status", "connected");
        account.update({{"id", id}, {"provider", "p"}, {"capabilities", {"chat"}}});
        save(Table::accounts, account);
    }
    void save(Table table, const Json& record) { store::save_record(*test.lock(), table, record); }
    Json load(Table table, std::string_view id) {
        const store::Record record = store::load_record(*test.lock(), table, id);
        return record ? *record : Json();
    }
    std::size_t count_rows() {
        const auto db = test.lock();
        std::size_t count = 0;
        for (const Table table : {Table::tasks, Table::task_events, Table::approvals, Table::settings})
            count += store::load_records(*db, table).size();
        return count + store::readable_conversations(*db).conversations->size();
    }
    NewRun message(std::string prompt) {
        return {.request = {.conversation = chat, .account = "claude", .prompt = std::move(prompt)}};
    }
    NewRun message_to(const std::string& agent) {
        NewRun run = message("Do it");
        run.request.agent = agent;
        return run;
    }
    Json create(const NewRun& run) { return create_run(test.profile, queue, run); }

    TestProfile test;
    Queue queue{test.profile, [this](const Json&, store::ActiveWork::Entry work) {
                    std::mutex mutex;
                    std::unique_lock lock{mutex};
                    std::condition_variable_any{}.wait(lock, work.stop(), [] { return false; });
                }};
    std::string chat;
};

TEST_F(NewRuns, StartImmediatelyIfNoApprovalIsNeeded) {
    const Json task = create(message("Hello"));
    EXPECT_EQ(task["status"], "queued");
    EXPECT_THAT(test.active.keys("run:"), ElementsAre(task["id"].get<std::string>()));
    const Json stored = load(Table::tasks, task["id"].get<std::string>());
    EXPECT_EQ(stored["status"], "running");
    EXPECT_EQ(stored["projectId"], nullptr);
    EXPECT_EQ(stored["routeRole"], "planning");
    EXPECT_EQ(stored["requestMessages"].back()["content"], "Hello");
}

TEST_F(NewRuns, IncludeTheAnswerThatTheyWaitedFor) {
    const std::string first = create(message("Write a poem"))["id"];
    NewRun run = message("Shorten it");
    run.request.include_context = true;
    const std::string second = create(run)["id"];
    EXPECT_EQ(load(Table::tasks, second)["status"], "queued");
    store::append_message(*test.lock(), chat, "assistant", "Roses are red", {});
    test.active.stop(run_key(first), "done");
    wait_until([&] { return !test.active.contains(run_key(first)); }, "the end of the first run");
    queue.start_next();
    const Json task = load(Table::tasks, second);
    EXPECT_EQ(task["status"], "running");
    EXPECT_EQ(task["requestMessages"][1]["content"], "Roses are red");
}

TEST_F(NewRuns, StoreAttachedFiles) {
    NewRun run = message("Look at this");
    base::write_file(test.folder.path / "notes.txt", "x");
    run.request.files = {test.folder.path / "notes.txt"};
    const Json task = create(run);
    EXPECT_EQ(task["status"], "queued");
    EXPECT_EQ(base::read_file(task["attachments"][0]["path"].get<std::string>(), 9), "x");
    EXPECT_FALSE(task.contains("chosenFiles"));

    NewRun again = run;
    again.retry_of = task["id"];
    const std::string stored = task["attachments"][0]["path"];
    again.request.files = {stored};
    EXPECT_EQ(create(again)["attachments"], task["attachments"]) << "a stored file is not copied again";
    base::write_file(test.folder.path / "better.txt", "y");
    again.request.files = {test.folder.path / "better.txt"};
    EXPECT_EQ(create(again)["attachments"][0]["name"], "better.txt");
    again.request.account = "local";
    again.request.model = "small";
    EXPECT_EQ(failure_of([&] { create(again); }), "Attachments need a Codex or Claude Code account");

    run.request.files = {test.folder.path / "gone.txt"};
    EXPECT_EQ(failure_of([&] { create(run); }), "An attached file no longer exists");
    const auto failed = store::find_records(*test.lock(), Table::tasks, {.statuses = {"failed"}});
    ASSERT_EQ(failed.size(), 1);
    EXPECT_EQ((*failed[0])["chosenFiles"], Json(run.request.files)) << "a retry needs them";
}

TEST_F(NewRuns, CanBeCanceledWhileTheirFilesAreStored) {
    set_media_library(
        [](const store::Profile& profile, const std::string&, const std::string& id, const Paths&) {
            const auto db = profile.workspace.lock();
            Json task = *store::load_record(*db, Table::tasks, id);
            task["status"] = "cancelled";
            store::save_record(*db, Table::tasks, task);
            return std::vector<Json>{};
        });
    NewRun run = message("Look at this");
    run.request.purpose = {{"mediaAgent", true}};
    base::write_file(test.folder.path / "notes.txt", "x");
    run.request.files = {test.folder.path / "notes.txt"};
    const Json task = create(run);
    set_media_library(nullptr);
    EXPECT_EQ(task["status"], "cancelled");
    EXPECT_EQ(task["chosenFiles"], Json(run.request.files)) << "a retry needs them";
}

TEST_F(NewRuns, EnableTheChosenPluginsWithAttachedFiles) {
    const std::filesystem::path home = platform::home_folder() / ".claude";
    std::filesystem::create_directories(home / "plugins");
    base::write_file(home / "settings.json", R"({"enabledPlugins":{"pdf@market":true}})");
    base::write_file(home / "plugins" / "installed_plugins.json",
                     R"({"plugins":{"pdf@market":[{"installPath":")" + home.string() + R"("}]}})");
    base::write_file(test.folder.path / "notes.txt", "x");
    save(Table::agents, {{"id", "worker"}, {"permission", "ask"}, {"personalSetup", false}});
    NewRun run = message_to("worker");
    run.request.files = {test.folder.path / "notes.txt"};
    run.request.plugins = {"pdf"};
    EXPECT_EQ(create(run)["plugins"], Json({"pdf@market"}));
    run.request.plugins = {"other"};
    EXPECT_EQ(failure_of([&] { create(run); }), "That plugin is not installed and enabled in Claude Code");
}

TEST_F(NewRuns, WaitForApprovalUnlessTheAgentMayStart) {
    save(Table::agents, {{"id", "ada"}, {"name", "Ada"}, {"permission", "read-only"}, {"effort", "high"}});
    const Json task = create(message_to("ada"));
    EXPECT_EQ(task["status"], "waiting-approval");
    EXPECT_EQ(task["effort"], "high");
    EXPECT_FALSE(task.contains("access"));
    EXPECT_EQ(load(Table::approvals, task["id"].get<std::string>())["action"],
              "Send bounded conversation context and execute a read-only provider task");
    EXPECT_EQ(load(Table::settings, "agent-order")["ids"], Json({"ada"}));
}

TEST_F(NewRuns, SaveNothingIfTheRequestIsInvalid) {
    save(Table::agents, {{"id", "worker"}, {"permission", "work"}, {"allowedCommands", {"bash"}}});
    const std::string imported = "imported";
    test.lock()->run("INSERT INTO conversations VALUES(?1,'claude','p',?2)", imported,
                     store::Blob{store::seal_payload({{"id", imported}, {"type", "imported"}})});

    struct InvalidRun {
        const char* error;
        std::function<void(NewRun&)> change;
    };
    const std::vector<InvalidRun> cases = {
        {"Message must contain 1–16000 characters", [](NewRun& run) { run.request.prompt = " \n"; }},
        {"Message must contain 1–16000 characters",
         [](NewRun& run) { run.request.prompt = std::string(16'001, 'x'); }},
        {"Unknown routing role", [](NewRun& run) { run.request.role = "Planning"; }},
        {"Choose an account", [](NewRun& run) { run.request.account = "gone"; }},
        {"Attach at most 20 files in one message", [](NewRun& run) { run.request.files.assign(21, "x"); }},
        {"Attachments need a Codex or Claude Code account",
         [](NewRun& run) {
             run.request.account = "service";
             run.request.files = {"x"};
         }},
        {"Check and connect this account before sending", [](NewRun& run) { run.request.account = "away"; }},
        {"Choose a model for this connection", [](NewRun& run) { run.request.account = "service"; }},
        {"Select a model discovered from this Ollama account",
         [](NewRun& run) {
             run.request.account = "local";
             run.request.model = "Small";
         }},
        {"Conversation not found", [](NewRun& run) { run.request.conversation = "gone"; }},
        {"Confirm that the selected imported branch may be sent as context to this provider",
         [&](NewRun& run) { run.request.conversation = imported; }},
        {"Too many task dependencies", [](NewRun& run) { run.request.depends_on.assign(11, "x"); }},
        {"Unknown dependency",  // refused after a new conversation was opened for the imported one
         [&](NewRun& run) {
             run.request.conversation = imported;
             run.request.include_context = true;
             run.request.depends_on = {"x"};
         }},
        {"Work modes need a Claude Code, Codex, Gemini CLI or ACP agent account",
         [](NewRun& run) {
             run.request.agent = "worker";
             run.request.account = "local";
             run.request.model = "small";
         }},
        {"bash cannot be allowed: shells and network tools stay blocked",
         [](NewRun& run) { run.request.agent = "worker"; }},
        {"Effort must be low, medium, high, xhigh or max", [](NewRun& run) { run.request.effort = "High"; }},
        {"The request to continue was removed", [](NewRun& run) { run.continue_from = "gone"; }},
    };
    const std::size_t before = count_rows();
    for (const InvalidRun& invalid : cases) {
        NewRun run = message("Hello");
        run.language = "cs";
        invalid.change(run);
        EXPECT_EQ(failure_of([&] { create(run); }), invalid.error);
        EXPECT_EQ(count_rows(), before) << invalid.error;
    }
}

TEST_F(NewRuns, LimitMessagesByCharactersInsteadOfBytes) {
    std::string prompt;
    for (int i = 0; i < 16'000; ++i)
        prompt += "č";
    EXPECT_EQ(create(message(prompt))["status"], "queued");
    NewRun longer = message(prompt + "č");
    EXPECT_EQ(failure_of([&] { create(longer); }), "Message must contain 1–16000 characters");
    longer.request.restarted_for_task = true;
    EXPECT_EQ(create(longer)["status"], "queued") << "the prompt may be longer if it includes earlier work";
}

TEST_F(NewRuns, ApplyTheAgentsWorkSettings) {
    save(Table::agents, {{"id", "worker"},
                         {"permission", "ask"},
                         {"isolated", true},
                         {"tools", {{"web", false}, {"browser", false}, {"edit", true}}},
                         {"alwaysAllow", {"Read", "mcp__x__y", "two words", "", 7}}});
    const Json task = create(message_to("worker"));
    EXPECT_EQ(task["access"], "ask");
    EXPECT_EQ(task["toolsOff"], Json({"web", "browser"}));
    EXPECT_EQ(task["agentBrowser"], false);
    EXPECT_EQ(task["alwaysAllow"], Json({"Read", "mcp__x__y"}));
    const std::string action = load(Table::approvals, task["id"].get<std::string>())["action"];
    EXPECT_THAT(action, HasSubstr("Work in a copy of " + task["workingFolderCanonical"].get<std::string>()));
    EXPECT_THAT(action,
                HasSubstr("waits for your approval in Tavrel (restore point first). Switched off: web, "
                          "browser."));
}

TEST_F(NewRuns, AnswerAQuickFirstMessageWithoutTools) {
    save(Table::agents, {{"id", "worker"}, {"permission", "ask"}});
    NewRun run = message_to("worker");
    run.quick = true;
    const Json task = create(run);
    EXPECT_EQ(task["executionMode"], "chat");
    EXPECT_FALSE(task.contains("access"));
    EXPECT_THAT(task["requestMessages"][0]["content"].get<std::string>(), HasSubstr("QUICK ANSWER MODE"));
    EXPECT_THAT(load(Table::approvals, task["id"].get<std::string>())["action"].get<std::string>(),
                HasSubstr("Quick answer without tools"));

    store::append_message(*test.lock(), chat, "user", "Earlier", {});
    EXPECT_EQ(create(run)["access"], "ask");
}

TEST_F(NewRuns, PassTheMessageToARunningTask) {
    save(Table::agents, {{"id", "worker"}, {"permission", "full"}});
    const Json running = create(message_to("worker"));
    const std::string id = running["id"];
    providers::Mailbox mailbox{id};

    NewRun more = message_to("worker");
    more.request.prompt = "And this";
    more.request.account = "auto";
    const std::size_t before = count_rows();
    const Json answer = create(more);
    EXPECT_EQ(answer["id"], id);
    EXPECT_EQ(answer["steered"], true);
    EXPECT_EQ(count_rows(), before);
    EXPECT_THAT(mailbox.next().value_or(""), HasSubstr("And this"));
    const Json messages = store::load_messages(*test.lock(), chat)["messages"];
    EXPECT_EQ(messages.back()["metadata"]["followUpOf"], id);

    const auto runs_by_itself = [&](const NewRun& run) {
        const Json task = create(run);
        if (task.contains("steered")) return false;
        cancel(test.profile, queue, base::text(task, "id"), "user");
        return true;
    };
    NewRun with_file = more;
    with_file.request.stored_files = {{{"path", "/notes.txt"}}};
    EXPECT_TRUE(runs_by_itself(with_file));
    NewRun with_new_file = more;
    base::write_file(test.folder.path / "notes.txt", "x");
    with_new_file.request.files = {test.folder.path / "notes.txt"};
    EXPECT_TRUE(runs_by_itself(with_new_file));
    EXPECT_THAT(base::entries_of(test.folder.path / "attachments/conversations" / chat), testing::IsEmpty())
        << "the file of a canceled message is deleted";
    NewRun continuation = more;
    continuation.continue_from = id;
    EXPECT_TRUE(runs_by_itself(continuation)) << "the agent needs the context of the earlier run";

    more.request.branch = "m";
    const Json waiting = create(more);
    EXPECT_FALSE(waiting.contains("steered"));
    more.request.branch.reset();
    EXPECT_FALSE(create(more).contains("steered"));  // earlier messages go first
    for (const auto& task : store::find_records(*test.lock(), Table::tasks, {.statuses = {"queued"}}))
        cancel(test.profile, queue, base::text(*task, "id"), "user");
    mailbox.close();
    EXPECT_FALSE(create(more).contains("steered"));
    EXPECT_EQ(store::count_messages(*test.lock(), chat), messages.size());
}

TEST_F(NewRuns, PassTheMessageToATaskThatSwitchedAccounts) {
    save(Table::agents, {{"id", "worker"}, {"permission", "full"}, {"accountId", "claude"}});
    const std::string id = create(message_to("worker"))["id"];
    providers::Mailbox mailbox{id};
    Json running = load(Table::tasks, id);
    // The account "claude" was used up during the run.
    running.update({{"accountId", "second"}, {"triedAccounts", {"claude"}}});
    save(Table::tasks, running);
    NewRun more = message_to("worker");
    EXPECT_TRUE(create(more).contains("steered"));
    more.request.account.clear();
    EXPECT_TRUE(create(more).contains("steered"));
    running.erase("triedAccounts");  // or the other account was used from the beginning
    save(Table::tasks, running);
    EXPECT_TRUE(create(more).contains("steered"));
    store::patch_organization(*test.lock(), chat, {{"chatChoice", {{"accountId", "claude"}, {"model", ""}}}});
    EXPECT_FALSE(create(more).contains("steered")) << "the user has chosen another account";
}

TEST_F(NewRuns, UseTheNextAccountWhileTheAgentsOwnIsUsedUp) {
    add_account("second", {{"method", "codex"}, {"profile", "own"}});
    save(Table::agents, {{"id", "worker"},
                         {"permission", "work"},
                         {"accountId", "claude"},
                         {"model", "opus"},
                         {"fallbackAccounts", {"away", "second"}}});
    NewRun run = message_to("worker");
    run.request.account.clear();
    const auto who = [&] {
        const Json task = create(run);
        EXPECT_EQ(load(Table::approvals, base::text(task, "id"))["accountId"], task["accountId"]);
        EXPECT_FALSE(is_message_in_chat(task)) << "otherwise the message would never be added to the chat";
        const Json& attempts = base::array(task, "attempts");
        return std::string{base::text(task, "accountId")} + ' ' + std::string{base::text(task, "model")} +
               (attempts.empty() ? "" : ": " + std::string{base::text(attempts[0]["next"], "text")});
    };
    EXPECT_EQ(who(), "claude opus");
    accounts::record_limit_reached(*test.lock(), "claude");
    EXPECT_EQ(who(), "second : The account hit its usage limit; continuing on the next account");
    EXPECT_EQ(who(), "second ") << "the switch was already reported in the chat";
    accounts::record_limit_reached(*test.lock(), "second");
    EXPECT_EQ(who(), "claude opus") << "all accounts are used up, so the first one is tried again";
    store::patch_organization(*test.lock(), chat, {{"chatChoice", {{"accountId", "claude"}, {"model", ""}}}});
    EXPECT_EQ(who(), "claude ") << "chosen for this chat";
}

TEST_F(NewRuns, ContinueEarlierWork) {
    save(Table::tasks, {{"id", "first"}, {"conversationId", chat}, {"partialOutput", "Halfway"}});
    save(Table::tasks, {{"id", "other"}, {"conversationId", "x"}, {"handoff", "Text"}});
    NewRun run = message("Go on");
    run.continue_from = "first";
    const Json task = create(run);
    EXPECT_EQ(task["continuedFrom"], "first");
    EXPECT_EQ(task["chatPrompt"], "Go on");
    EXPECT_THAT(task["prompt"].get<std::string>(),
                testing::AllOf(testing::EndsWith("Its last words:\nHalfway"), Not(HasSubstr("limit"))));
    EXPECT_EQ(task["requestMessages"].back()["content"], task["prompt"]);

    run.continue_from = "other";
    EXPECT_EQ(failure_of([&] { create(run); }), "The request to continue belongs to another conversation");
}

TEST_F(NewRuns, AreRetriedInTheSameBranch) {
    Json earlier = {{"id", "first"}, {"contextConversationId", chat}, {"branch", "m"}};
    NewRun run = message("Hello");
    run.retry_of = "first";
    save(Table::tasks, earlier);
    EXPECT_EQ(create(run)["branch"], "m");
    earlier["userMessageFor"] = "first";  // the request is in the chat, and the retry follows it
    save(Table::tasks, earlier);
    EXPECT_EQ(create(run)["branch"], nullptr);

    earlier.update({{"status", "failed"},
                    {"continued", true},
                    {"prompt", "[Continuation 1] Go on"},
                    {"chatPrompt", "Hello"},
                    {"earlierParts", "Half"}});
    save(Table::tasks, earlier);
    const Json part = create(run);
    for (const char* const member : {"continued", "prompt", "chatPrompt", "earlierParts"})
        EXPECT_EQ(part[member], earlier[member]) << "a retry continues after the earlier parts";
}

// The data that a schedule has gathered and the result of a workflow's previous step are in no message.
TEST_F(NewRuns, ReuseGatheredContextWhenRetriedOrContinued) {
    const std::string rain = "\n\n[1] It rains" + std::string(15'960, '.');
    save(Table::tasks, {{"id", "news"},
                        {"status", "failed"},
                        {"conversationId", chat},
                        {"scheduleId", "schedule:1"},
                        {"private", true},
                        {"prompt", "Tell me the news" + rain},
                        {"chatPrompt", "Tell me the news"}});
    NewRun run = message("Tell me the news");
    run.retry_of = "news";
    const Json again = create(run);
    for (const char* const member : {"scheduleId", "private", "prompt", "chatPrompt"})
        EXPECT_EQ(again[member], load(Table::tasks, "news")[member]);

    run = message("Go on");
    run.continue_from = "news";
    Json next = create(run);
    for (const char* const chat_prompt : {"Go on", "And on"}) {  // also if the continuation breaks off
        EXPECT_THAT(next["prompt"].get<std::string>(), HasSubstr(rain + "\n\n"));
        EXPECT_EQ(next["chatPrompt"], chat_prompt);
        EXPECT_EQ(next["private"], true);
        run = message(chat_prompt);
        run.retry_of = next["id"];
        EXPECT_EQ(create(run)["prompt"], next["prompt"]);
        run = message("And on");
        run.continue_from = next["id"];
        next = create(run);
    }
}

// Additional input of a request belongs to all parts of its answer, to continuations, and to a retry with
// other words.
TEST_F(NewRuns, KeepAdditionalInputInAllPartsAndRetries) {
    const std::string result = "\n\nThe result of the step before: Hello";
    const Json step = {{"id", "step"},
                       {"status", "completed"},
                       {"output", "Half.\n[[tavrel:continue]]"},
                       {"conversationId", chat},
                       {"accountId", "claude"},
                       {"prompt", "Translate it" + result},
                       {"chatPrompt", "Translate it"}};
    Json part = prepare(*test.lock(), test.profile.folder, *next_request(step));
    part["status"] = "failed";
    save(Table::tasks, step);
    save(Table::tasks, part);
    NewRun continuation = message("Go on");
    continuation.continue_from = part["id"];
    const Json next = create(continuation);
    EXPECT_THAT(next["prompt"].get<std::string>(), HasSubstr("Go on" + result + "\n\n"));

    const auto rewritten = [&](const Json& run, const char* words) {
        NewRun retry = message(words);
        retry.retry_of = run["id"];
        const Json task = create(retry);
        EXPECT_EQ(task["chatPrompt"], words);
        EXPECT_FALSE(task.contains("continued") || task.contains("continuedFrom"));
        return task["prompt"].get<std::string>();
    };
    EXPECT_EQ(rewritten(step, "Make it French"), "Make it French" + result);
    EXPECT_EQ(rewritten(part, "Make it French"), "Make it French" + result);
    EXPECT_EQ(rewritten(next, "Stop. What does it mean?"), "Stop. What does it mean?" + result);
}

TEST_F(NewRuns, ListOnlyChangesOfTheRunThatTheyContinue) {
    const std::filesystem::path folder = test.folder.path / "work";
    std::filesystem::create_directories(folder);
    const std::string before = restore_points::create_restore_point(test.profile.folder, folder, "Before");
    for (const char* const file : {"of-the-run.txt", "of-the-person.txt"})
        base::write_file(folder / file, "new\n");
    save(Table::tasks,
         {{"id", "stopped"},
          {"conversationId", chat},
          {"prompt", "Write it"},
          {"status", "cancelled"},
          {"checkpoint", before},
          {"workingFolderCanonical", folder.string()},
          {"changes",
           {{{"status", "A"}, {"path", "of-the-run.txt"}}, {{"status", "A"}, {"path", "taken-back.txt"}}}}});
    NewRun continuation = message("Go on");
    continuation.continue_from = "stopped";
    EXPECT_THAT(create(continuation)["prompt"].get<std::string>(),
                testing::EndsWith("Files it already changed:\n- A of-the-run.txt"));
}

TEST_F(NewRuns, DoNotContinueEarlierWorkIfTheTextIsRewritten) {
    save(Table::tasks, {{"id", "letter"}, {"conversationId", chat}, {"prompt", "Write it"}});
    NewRun continuation = message("Go on");
    continuation.continue_from = "letter";
    Json asks = create(continuation);
    asks.update({{"status", "completed"}, {"output", "[[tavrel:browser]]"}, {"agentBrowser", true}});
    const Json part = prepare(*test.lock(), test.profile.folder, *next_request(asks));
    NewRun retry = message("Stop");
    retry.retry_of = part["id"];
    EXPECT_EQ(create(retry)["prompt"], "Stop");
}

TEST_F(NewRuns, ContinueAnImportedConversationInANewOne) {
    test.lock()->run(
        "INSERT INTO conversations VALUES('old','claude','p',?1)",
        store::Blob{store::seal_payload({{"id", "old"}, {"type", "imported"}, {"title", "Letter"}})});
    store::append_message(*test.lock(), "old", "user", "Long ago", {});
    store::patch_organization(*test.lock(), "old", {{"chatChoice", {{"effort", "high"}}}});
    NewRun run = message("Go on");
    run.request.conversation = "old";
    run.request.include_context = true;
    const Json task = create(run);
    EXPECT_EQ(task["contextConversationId"], "old");
    EXPECT_TRUE(store::conversation_exists(*test.lock(), task["conversationId"].get<std::string>()));
    EXPECT_NE(task["conversationId"], "old");
    const std::string next = task["conversationId"];
    EXPECT_EQ((*store::load_header(*test.lock(), next))["follows"]["title"], "Letter");
    EXPECT_EQ((*store::load_organization(*test.lock(), next))["chatChoice"]["effort"], "high");
    EXPECT_EQ(task["contextSnapshot"], Json::parse(R"([{"role":"user","content":"Long ago"}])"));

    // Later requests contain the imported context too, as long as there is room.
    run.request.conversation = task["conversationId"];
    const auto oldest_of = [&](std::size_t messages) {
        const Json sent = create(run)["contextSnapshot"];
        EXPECT_EQ(sent.size(), messages);
        return std::string{base::text(sent[0], "content")};
    };
    store::append_message(*test.lock(), run.request.conversation, "user", "Go on", {});
    EXPECT_EQ(oldest_of(2), "Long ago");
    for (int i = 0; i < 19; ++i)
        store::append_message(*test.lock(), run.request.conversation, "assistant", "Fine", {});
    EXPECT_EQ(oldest_of(20), "Go on");
}

}  // namespace
