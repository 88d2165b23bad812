#include "runs/task_execution.h"

#include <deque>
#include <future>
#include <gmock/gmock.h>

#include "accounts/limits.h"
#include "base/failure.h"
#include "base/files.h"
#include "base/time.h"
#include "platform/folders.h"
#include "providers/agent_events.h"
#include "restore_points/maintenance.h"
#include "restore_points/restore_points.h"
#include "restore_points/work_copies.h"
#include "runs/changes.h"
#include "runs/continuation.h"
#include "runs/decision.h"
#include "runs/test_profile.h"
#include "runs/unsaved_runs.h"
#include "store/chats/conversations.h"
#include "store/chats/messages.h"
#include "store/chats/organization.h"
#include "store/records.h"
#include "store/task_members.h"
#include "wait_until.h"

using namespace runs;
using store::Table;
using testing::Contains;
using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

namespace {

// Tasks of one conversation, with turns that the test scripts.
class TaskExecution : public testing::Test {
  protected:
    using Turn = std::function<providers::Turn(providers::Run&)>;

    TaskExecution() {
        const auto db = test.lock();
        store::save_record(*db, Table::accounts, account);
        store::save_record(*db, Table::agents, {{"id", "ada"}, {"name", "Ada"}, {"accountId", "a"}});
        conversation = store::create_conversation(*db, "a", "", "ada");
    }

    static Turn answer(std::string text) {
        return [=](providers::Run& run) {
            run.add_answer(text);
            return providers::Turn{text, {{"input", 7}}};
        };
    }
    static Turn failure(std::string sentence, std::string said_before = "") {
        return [=](providers::Run& run) -> providers::Turn {
            if (!said_before.empty()) run.add_answer(said_before);
            throw Failure{sentence};
        };
    }

    void save_agent(Json more) {
        more.update({{"id", "ada"}, {"name", "Ada"}, {"accountId", "a"}});
        store::save_record(*test.lock(), Table::agents, more);
    }
    void save_account(const std::string& id, const char* method) {
        store::save_record(
            *test.lock(), Table::accounts,
            {{"id", id}, {"method", method}, {"alias", "Account " + id}, {"status", "connected"}});
    }

    // Queues the task and waits for its last event.
    Json run(Json task, std::deque<Turn> script, std::string_view last_status) {
        turns = std::move(script);
        task.update({{"status", "queued"},
                     {"conversationId", conversation},
                     {"agentId", "ada"},
                     {"accountId", "a"},
                     {"accountSnapshot", account},
                     {"createdAt", 100},
                     {"logs", Json::array()}});
        task.emplace("prompt", "## Plan a *trip*\nto Brno");
        {
            const auto db = test.lock();
            store::save_record(*db, Table::tasks, task);
        }
        queue.start_next();
        EXPECT_FALSE(test.wait_for(base::text(task, "id"), last_status).is_null());
        return load(Table::tasks, base::text(task, "id"));
    }
    Json load(Table table, std::string_view id) {
        const auto db = test.lock();
        const store::Record record = store::load_record(*db, table, id);
        return record ? *record : Json{};
    }
    std::vector<std::string> answers() {
        const auto db = test.lock();
        std::vector<std::string> texts;
        const Json loaded = store::load_messages(*db, conversation);
        for (const Json& message : loaded["messages"])
            texts.push_back(message["text"]);
        return texts;
    }

    const Json account = {{"id", "a"},
                          {"method", "claude-code"},
                          {"alias", "Mine"},
                          {"status", "connected"},
                          {"profile", "own"}};
    TestProfile test;
    std::string conversation;
    std::deque<Turn> turns;
    ExecutionOptions options{.run_turn =
                                 [this](providers::Run& run) {
                                     const Turn turn = std::move(turns.front());
                                     turns.pop_front();
                                     return turn(run);
                                 },
                             .open_approvals = {},
                             .wait_unit = std::chrono::milliseconds{1}};
    Queue queue{test.profile, [this](Json task, store::ActiveWork::Entry work) {
                    execute_task(test.profile, queue, options, std::move(task), std::move(work));
                }};
};

TEST_F(TaskExecution, MarksAPrivateAnswerBeforeSavingItsFirstWords) {
    bool is_marked = false;
    const Turn turn = [&](providers::Run& run) {
        run.add_answer("The repository holds");
        run.save();
        is_marked = base::flag(load(Table::tasks, "t"), "private");
        return providers::Turn{"The repository holds roses", {}};
    };
    run({{"id", "t"}, {"connectionBindings", {{{"id", "x"}}}}}, {turn}, "completed");
    EXPECT_TRUE(is_marked);
}

TEST_F(TaskExecution, IgnoresFailuresOfDeferredWork) {
    const Turn turn = [](providers::Run& run) {
        run.defer([] { throw Failure{"The disk is full"}; });
        return providers::Turn{"Done", {}};
    };
    run({{"id", "t"}}, {turn}, "completed");
    run({{"id", "next"}}, {answer("Done")}, "completed");
}

TEST_F(TaskExecution, SavesTheAnswerItsUsageAMemoryNoteAndATitle) {
    const Json task = run({{"id", "t"}}, {answer("Take the **train**. [[tavrel:tools]]")}, "completed");
    EXPECT_EQ(task["output"], "Take the **train**. [[tavrel:tools]]");
    EXPECT_FALSE(task.contains("partialOutput"));
    EXPECT_GT(task["finishedAt"], 0);
    EXPECT_THAT(answers(), ElementsAre("Take the **train**."));
    EXPECT_EQ(load(Table::model_usage, "t")["usage"]["input"], 7);
    EXPECT_EQ(load(Table::agent_runs, "t"), task);
    EXPECT_THAT(load(Table::memory, "auto-t")["text"].get<std::string>(),
                EndsWith(": asked: ## Plan a *trip* to Brno | answered: Take the **train**."));
    EXPECT_THAT(test.active.keys(), IsEmpty());
    EXPECT_THAT(test.desktop.notifications(), ElementsAre("Ada finished the task: Take the train."));
    const auto db = test.lock();
    EXPECT_EQ((*store::load_organization(*db, conversation))["title"], "Plan a trip");
}

TEST_F(TaskExecution, NotifiesTheUserIfTheNextPartNeedsApproval) {
    run({{"id", "t"}}, {answer("Half of it.\n[[tavrel:continue]]")}, "completed");
    EXPECT_THAT(test.desktop.notifications(),
                ElementsAre("Ada is waiting for your approval: Plan a trip to Brno"));
}

TEST_F(TaskExecution, TitlesAChatAfterItsFirstMessageEvenIfThatFailed) {
    store::append_message(*test.lock(), conversation, "user", "Book a train", {});
    run({{"id", "t"}, {"prompt", "Book a train"}}, {failure("The service timed out")}, "failed");
    run({{"id", "u"}, {"prompt", "Go on"}}, {answer("Booked")}, "completed");
    const auto db = test.lock();
    EXPECT_EQ((*store::load_organization(*db, conversation))["title"], "Book a train");
}

TEST_F(TaskExecution, ShortensATaskThatIsTooLargeToSave) {
    const auto say = [](providers::Run& run) {
        run.task()[store::task::last_answer] = std::string(17 << 20, 'x');
        return providers::Turn{"Hello", {}};
    };
    EXPECT_EQ(run({{"id", "t"}}, {say}, "completed")["output"], "Hello");
    EXPECT_THAT(answers(), ElementsAre("Hello"));
}

TEST_F(TaskExecution, ShowsOnlyTheFinalAnswerUnlessMessagesWereSentMeanwhile) {
    const auto say = [](const Json& follow_ups) {
        return [=](providers::Run& run) {
            run.task().update({{"finalOutput", "It is done."}, {"followUps", follow_ups}});
            return providers::Turn{"I look.\n\nIt is done.", nullptr};
        };
    };
    run({{"id", "t"}}, {say(nullptr)}, "completed");
    run({{"id", "u"}}, {say({"And then?"})}, "completed");  // each message has its own answer
    EXPECT_THAT(answers(), ElementsAre("It is done.", "I look.\n\nIt is done."));
}

TEST_F(TaskExecution, KeepsThePartialAnswerOfAFailedRun) {
    const Json task = run({{"id", "t"}}, {failure("The service timed out", "Half an")}, "failed");
    EXPECT_EQ(task["error"], "The service timed out");
    EXPECT_EQ(task["partialOutput"], "Half an");
    EXPECT_THAT(answers(), IsEmpty());
    EXPECT_THAT(test.desktop.notifications(), ElementsAre(HasSubstr("Ada: the task failed: The connection")));
}

TEST_F(TaskExecution, RecordsWhyARunWasStopped) {
    const Turn until_stopped = [this](providers::Run& run) -> providers::Turn {
        cancel(test.profile, queue, "t", "phone");
        while (!run.is_stopped())
            std::this_thread::yield();
        throw Failure{"Run cancelled, the service is overloaded"};
    };
    const Json task = run({{"id", "t"}}, {until_stopped}, "cancelled");
    EXPECT_EQ(task["stoppedBy"], "phone");

    const Turn until_the_app_ends = [this](providers::Run& run) -> providers::Turn {
        test.profile.active.stop(run_key("u"), app_exit);
        throw Failure{run.is_stopped() ? "Run cancelled" : "still running"};
    };
    const Json cut_off = run({{"id", "u"}}, {until_the_app_ends}, "interrupted");
    EXPECT_EQ(cut_off["error"], "Application stopped before this run completed. Review before retrying.");
    EXPECT_FALSE(cut_off.contains("stoppedBy"));
    EXPECT_THAT(test.desktop.notifications(), IsEmpty());
}

TEST_F(TaskExecution, RetriesTwiceIfTheServiceIsOverloaded) {
    const Turn overloaded = failure("API Error (529): busy", "Half");
    Json task = run({{"id", "t"}}, {overloaded, overloaded, answer("Done")}, "completed");
    ASSERT_EQ(task["activity"].size(), 2);
    EXPECT_EQ(task["activity"][1]["text"],
              "The service is overloaded (not your limit); trying again in 40 s");
    EXPECT_EQ(task["output"], "Done");
    EXPECT_FALSE(task.contains("handoff"));
    EXPECT_THAT(test.events(), Contains(Json{{"id", "t"}, {"partialOutput", ""}}));

    const Turn after_message = [](providers::Run& run) -> providers::Turn {
        run.add_activity({{{"kind", "tool"}, {"text", "send_letter"}, {"call", "1"}}});
        throw Failure{"API Error (529): busy"};
    };
    const Turn sends_no_other = [](providers::Run& run) {
        EXPECT_THAT(base::text(run.task(), "handoff"), HasSubstr("\n- send_letter"));
        return providers::Turn{"Sent", nullptr};
    };
    run({{"id", "letter"}}, {after_message, sends_no_other}, "completed");
    const Turn after_much_work = [&](providers::Run& run) {
        run.add_activity(std::vector<Json>(350, {{"kind", "tool"}, {"text", "read"}, {"call", "0"}}));
        run.add_tool_result({"0", "No such file", true});
        return after_message(run);
    };
    task = run({{"id", "long"}}, {after_much_work, sends_no_other}, "completed");
    EXPECT_EQ(task["activity"].size(), 300);
    // The failure belongs to the last step of this call, but `activity` keeps only the first 300 steps.
    EXPECT_FALSE(task["activity"][299].contains("failed"));
    const Json printed{{"call", "0"}, {"text", "No such file"}, {"failed", true}};
    EXPECT_THAT(test.events(), Contains(Json{{"id", "long"}, {"printed", printed}}));

    task = run({{"id", "u"}}, {overloaded, overloaded, overloaded}, "failed");
    EXPECT_EQ(task["error"], "API Error (529): busy");
    EXPECT_THAT(task["handoff"].get<std::string>(), HasSubstr("Half"));

    const Turn at_once = failure("API Error (529): busy");
    for (const char* const last : {"API Error (529): busy", "Something else"})
        EXPECT_EQ(run({{"id", last}}, {overloaded, at_once, failure(last)}, "failed")["partialOutput"],
                  "Half")
            << "text received before the pauses is kept";
}

TEST_F(TaskExecution, KeepsThePartialAnswerIfStoppedBetweenRetries) {
    options.wait_unit = std::chrono::hours{1};
    auto stop = std::async(std::launch::async, [&] {
        // The next start would find the partial answer in this member.
        wait_until([&] { return base::text_equals(load(Table::tasks, "t"), "finalOutput", "Half"); },
                   "the pause between two attempts");
        cancel(test.profile, queue, "t", "user");
    });
    const Json task = run({{"id", "t"}}, {failure("The service is overloaded", "Half")}, "cancelled");
    EXPECT_EQ(task["partialOutput"], "Half");
}

TEST_F(TaskExecution, DisconnectsAnAccountWhoseSignInExpired) {
    const Turn sign_in_ended = [](providers::Run&) -> providers::Turn {
        throw Failure{"Open a terminal first", providers::signed_out};
    };
    const std::pair<const char*, Turn> cases[] = {
        {"t", failure("Failed to authenticate: OAuth session expired")}, {"u", sign_in_ended}};
    for (const auto& [id, turn] : cases) {
        save_account("a", "claude-code");
        EXPECT_EQ(run({{"id", id}}, {turn}, "failed")["failureKind"], "signin");
        EXPECT_EQ(load(Table::accounts, "a")["status"], "disconnected");
        EXPECT_EQ(load(Table::settings, "account-observation:a")["authStatus"], "expired");
    }
    save_account("a", "api");
    run({{"id", "v"}}, {sign_in_ended}, "failed");
    EXPECT_EQ(load(Table::accounts, "a")["diagnostics"], "The service refused this key");
}

TEST_F(TaskExecution, ExplainsWhyNoOtherAccountContinues) {
    save_account("b", "claude-code");
    const auto notices = [&](const char* id) {
        return run({{"id", id}, {"connectionBindings", {{{"id", "github"}}}}},
                   {failure("You've hit your limit")}, "failed")["notices"];
    };
    EXPECT_EQ(notices("t"), nullptr) << "there is no other account";
    save_agent({{"fallbackAccounts", {"b"}}});
    EXPECT_EQ(notices("u"), Json::array({"No other account takes over data that was approved for this one"}));
}

// Services often refuse requests without saying for how long.
TEST_F(TaskExecution, PausesAnAccountAfterARefusal) {
    const auto is_available = [&] {
        const auto db = test.lock();
        return accounts::read_limits(*db, *store::load_record(*db, Table::accounts, "a")).accepts_work;
    };
    base::TestClock clock{base::now_seconds()};
    for (const char* const error :
         {"The service reports a usage limit (429)",
          "The service rejected the request (402). Check the service's API requirements."}) {
        run({{"id", error}}, {failure(error)}, "failed");
        EXPECT_FALSE(is_available()) << error;
        clock.advance(11 * 60);
        EXPECT_TRUE(is_available());
    }
    clock.advance(-30 * 86400);  // the clock was 30 days ahead and is corrected
    EXPECT_TRUE(is_available());
}

TEST_F(TaskExecution, ContinuesOnAnotherAccountWithAHandoff) {
    save_agent({{"fallbackAccounts", {"gone", "b", "c"}}});
    save_account("b", "codex");
    save_account("c", "claude-code");
    const auto continue_on = [](const char* account, const char* expected_handoff, const Turn& turn) {
        return [=](providers::Run& run) {
            const Json& task = run.task();
            EXPECT_EQ(task["accountId"], account);
            EXPECT_EQ(task["accountSnapshot"]["id"], account);
            // Not "ask": Codex would decide itself when the user has to be asked.
            EXPECT_EQ(task["access"], "folder");
            EXPECT_THAT(task["handoff"].get<std::string>(), HasSubstr(expected_handoff));
            EXPECT_THAT(task["handoff"].get<std::string>(), Not(HasSubstr("5-hour")));
            EXPECT_THAT(task["requestMessages"].dump(), Not(HasSubstr("permission in Tavrel")));
            return turn(run);
        };
    };
    const char* const limit = "You've hit your 5-hour limit";
    const Json task = run({{"id", "t"},
                           {"executionMode", "work"},
                           {"access", "ask"},
                           {"model", "opus"},
                           {"requestMessages", {{{"role", "system"}, {"content", "permission in Tavrel"}}}}},
                          {failure(limit, "I did half.\n\nYou've hit your 5-hour limit"),
                           continue_on("b", "Its last words:\nI did half.", failure("401 Unauthorized")),
                           continue_on("c", "Its last words:\nI did half.", answer("The rest"))},
                          "completed");
    EXPECT_EQ(task["triedAccounts"], Json({"a", "b"}));
    EXPECT_FALSE(task.contains("handoff"));
    ASSERT_EQ(task["attempts"].size(), 2);
    EXPECT_EQ(task["attempts"][0]["model"], "opus");
    EXPECT_EQ(load(Table::accounts, "b")["status"], "disconnected");
    EXPECT_THAT(answers(), ElementsAre("The rest"));
    const Json shown =
        store::load_messages(*test.lock(), conversation)["messages"][0]["metadata"]["attempts"];
    EXPECT_EQ(shown[0]["said"], "I did half.");
    EXPECT_EQ(shown[0]["next"]["text"], "Mine hit its usage limit; continuing on Account b");
    EXPECT_EQ(shown[1]["next"]["reason"], "sign-in");

    // Without another account, the run keeps its own error.
    save_agent({{"fallbackAccounts", {"a"}}});
    EXPECT_EQ(run({{"id", "u"}}, {failure(limit, limit)}, "failed")["error"], limit);
}

TEST_F(TaskExecution, SwitchesToSonnetIfTheModelNeedsCredits) {
    const char* const error = "Claude reported: Fable requires usage credits.";
    const Turn sonnet = [](providers::Run& run) {
        EXPECT_EQ(run.task()["model"], "sonnet");
        return providers::Turn{"Here", nullptr};
    };
    const Json task = run({{"id", "t"}, {"model", "fable"}}, {failure(error), sonnet}, "completed");
    EXPECT_EQ(task["activity"][0]["text"], "fable needs usage credits on this plan; continuing with Sonnet");
    EXPECT_EQ(run({{"id", "u"}}, {failure(error), failure(error)}, "failed")["error"], error);
}

TEST_F(TaskExecution, RetriesOnceWithoutASessionThatCannotBeResumed) {
    const auto resumed = [](const char* sentence) {
        return [=](providers::Run& run) -> providers::Turn {
            run.task()["resumedSession"] = true;
            throw Failure{sentence};
        };
    };
    {
        const auto db = test.lock();
        store::save_record(*db, Table::settings, {{"id", "cli-session:" + conversation}, {"sessionId", "s"}});
    }
    const Turn new_session = [this](providers::Run& run) {
        EXPECT_EQ(run.task()["noResume"], true);
        EXPECT_TRUE(load(Table::settings, "cli-session:" + conversation).is_null());
        run.task()["cliSession"] = {{"sessionId", "s-2"}, {"signature", "x"}, {"resumed", false}};
        return providers::Turn{"Here", nullptr};
    };
    run({{"id", "t"}}, {resumed("No conversation found"), new_session}, "completed");
    const Json session = load(Table::settings, "cli-session:" + conversation);
    EXPECT_EQ(session["sessionId"], "s-2");
    EXPECT_EQ(session["lastTaskId"], "t");
    EXPECT_EQ(session["turns"], 1);

    const Json task = run({{"id", "u"}}, {resumed("You hit your limit")}, "failed");
    EXPECT_FALSE(task.contains("resumeRetry"));
}

TEST_F(TaskExecution, ContinuesAnUnfinishedAnswerAndReviewsEachPart) {
    {
        const auto db = test.lock();
        store::save_record(*db, Table::agents,
                           {{"id", "ada"},
                            {"name", "Ada"},
                            {"accountId", "a"},
                            {"advisorId", "ben"},
                            {"autoApprove", true}});
        store::save_record(*db, Table::agents, {{"id", "ben"}, {"name", "Ben"}, {"accountId", "a"}});
    }
    const auto expect = [](const char* words, const char* said) {
        return [=](providers::Run& run) {
            EXPECT_THAT(run.task()["prompt"].get<std::string>(), HasSubstr(words));
            return providers::Turn{said, nullptr};
        };
    };
    const Json attachments = {{{"name", "map.png"}, {"path", "/map.png"}}};
    run({{"id", "t"}, {"includeContext", false}, {"attachments", attachments}},
        {answer("Half of it.\n[[tavrel:continue]]"), expect("ANSWER FROM Ada:\nHalf of it.", "Fine"),
         expect("[Continuation 1] ", "The rest"), expect("ANSWER FROM Ada:\nThe rest", "Fine too")},
        "completed");
    wait_until([&] { return answers().size() >= 4; }, "the last answer");
    EXPECT_THAT(answers(), ElementsAre("Half of it.", "Fine", "The rest", "Fine too"));
    EXPECT_THAT(test.desktop.notifications(), Not(Contains(HasSubstr("Half of it"))));
    const auto db = test.lock();
    const auto tasks = store::load_records(*db, Table::tasks);
    ASSERT_EQ(tasks.size(), 4);
    EXPECT_EQ((*tasks[1])["reviewOf"], "t");
    EXPECT_EQ((*tasks[2])["chatPrompt"], "## Plan a *trip*\nto Brno");
    EXPECT_EQ((*tasks[2])["attachments"], attachments);
}

TEST_F(TaskExecution, DoesNotReviewAnAnswerThatOnlyRequestsTools) {
    store::save_record(*test.lock(), Table::agents, {{"id", "ben"}, {"accountId", "a"}});
    save_agent({{"advisorId", "ben"}, {"autoApprove", true}});
    run({{"id", "t"}, {"quick", true}},
        {answer("I switch my tools on.\n[[tavrel:tools]]"), answer("Booked"), answer("Fine")}, "completed");
    wait_until([&] { return answers().size() == 3; }, "the review");
    EXPECT_THAT(answers(), ElementsAre("I switch my tools on.", "Booked", "Fine"));
    EXPECT_TRUE(load(Table::memory, "auto-t").is_null()) << "nothing was done yet that is worth remembering";
}

TEST_F(TaskExecution, StoresEachPartOfALongAnswerOnce) {
    save_agent({{"autoApprove", true}});
    const auto part = [&](const char* said) { return answer(std::string{said} + "\n[[tavrel:continue]]"); };
    const Json of_earlier_version = {{"id", "t"}, {"includeContext", false}, {"earlierParts", "Zero"}};
    run(of_earlier_version, {part("One"), part("Two"), part("Three"), answer("Four")}, "completed");
    wait_until([&] { return answers().size() == 4 && test.active.keys().empty(); }, "the last part");
    const auto db = test.lock();
    const store::Record last = store::load_records(*db, Table::tasks).back();
    EXPECT_EQ(last->dump().find("One"), std::string::npos)
        << "ten very long parts would make the record too large";
    EXPECT_EQ(prepend_earlier_parts(*last, base::text(*last, "output"), task_loader(*db)),
              "Zero\n\nOne\n\nTwo\n\nThree\n\nFour");
}

TEST_F(TaskExecution, NeedsTheUserAfterTenContinuations) {
    const Turn turn = answer("More.\n[[tavrel:continue]]");
    run({{"id", "t"}, {"prompt", "[Continuation 10] Sort the mail"}}, {turn}, "completed");
    EXPECT_THAT(answers(), ElementsAre("More.", HasSubstr("still not done")));
    EXPECT_THAT(test.desktop.notifications(), ElementsAre(HasSubstr("Ada needs you: The agent went on")));
}

TEST_F(TaskExecution, LinksTheReviewToATeamMembersTask) {
    store::save_record(*test.lock(), Table::agents, {{"id", "ben"}, {"accountId", "a"}});
    save_agent({{"advisorId", "ben"}});
    const Json part =
        run({{"id", "part"}, {"teamStage", "worker"}}, {answer("Beds"), answer("Fine")}, "completed");
    EXPECT_EQ(load(Table::tasks, base::text(part, "reviewId"))["reviewOf"], "part");
}

TEST_F(TaskExecution, DoesNotReviewATeamMemberThatOnlyRequestsTools) {
    store::save_record(*test.lock(), Table::agents, {{"id", "ben"}, {"accountId", "a"}});
    save_agent({{"advisorId", "ben"}});
    const Json part = run({{"id", "part"}, {"teamStage", "worker"}, {"quick", true}},
                          {answer("I need tools.\n[[tavrel:tools]]"), answer("Fine")}, "completed");
    EXPECT_FALSE(part.contains("reviewId"));
    EXPECT_TRUE(load(Table::memory, "auto-part").is_null());
}

// An advisor starts without approval.
TEST_F(TaskExecution, IgnoresAnAdvisorThatMayChangeFiles) {
    base::make_private_folder(platform::home_folder() / "Documents");  // for the advisor's work folder
    store::save_record(*test.lock(), Table::agents,
                       {{"id", "ben"}, {"accountId", "a"}, {"permission", "work"}});
    save_agent({{"advisorId", "ben"}});
    run({{"id", "t"}}, {answer("Done"), answer("Mended")}, "completed");
    EXPECT_THAT(store::find_ids(*test.lock(), Table::tasks, {}), ElementsAre("t"));
}

TEST_F(TaskExecution, ListsChangedFilesAndRunsTheTestCommand) {
    const std::filesystem::path folder = test.folder.path / "work";
    std::filesystem::create_directories(folder);
    base::write_file(folder / "a.txt", "old\n");
    base::write_file(test.folder.path / "key.txt", "TOKEN=x9y8z7\n");
    const std::string checkpoint =
        restore_points::create_restore_point(test.profile.folder, folder, "Before the run");
    const auto write = [&](std::string text) {
        return [=, this](providers::Run& run) {
            base::write_file(folder / "a.txt", text);
            return answer("Written")(run);
        };
    };
    const auto work = [&](const char* id, const char* access) {
        return Json{{"id", id},
                    {"checkpoint", checkpoint},
                    {"workingFolderCanonical", folder.string()},
                    {"executionMode", "work"},
                    {"access", access},
                    {"testCommand", "cat a.txt ../key.txt 2> /dev/null; exit 3"}};
    };
    Json task = run(work("t", "full"), {write("new\n")}, "completed");
    EXPECT_EQ(task["changes"], Json::parse(R"([{"path":"a.txt","status":"M"}])"));
    EXPECT_THAT(task["diff"].get<std::string>(), HasSubstr("+new"));
    EXPECT_EQ(task["checks"]["output"], "new\nTOKEN=[hidden]\n");
    EXPECT_EQ(task["checks"]["code"], 3);
    EXPECT_EQ(task["checks"]["ok"], false);

    task = run(work("u", "folder"), {write("newer\n")}, "completed");
    EXPECT_EQ(task["checks"]["output"], "newer\n");  // the check is confined like the agent
    // Work of a session that broke off must not be done twice.
    const Turn breaks_off = [&](providers::Run& run) -> providers::Turn {
        run.task()["resumedSession"] = true;
        base::write_file(folder / "a.txt", "half\n");
        throw Failure{"The session broke off"};
    };
    EXPECT_FALSE(run(work("half", "full"), {breaks_off, answer("Again")}, "failed").contains("resumeRetry"));

    task = run(work("v", "full"), {write("old\n")}, "completed");
    EXPECT_FALSE(task.contains("changes") || task.contains("checks"));

    // The app ended while the changes were listed.
    const Turn as_the_app_ends = [&](providers::Run& run) {
        test.profile.active.stop(run_key(run.id()), app_exit);
        return write("late\n")(run);
    };
    EXPECT_FALSE(run(work("late", "full"), {as_the_app_ends}, "completed").contains("changes"));
    record_missing_changes(test.profile);
    EXPECT_EQ(load(Table::tasks, "late")["changes"].size(), 1);
    base::write_file(folder / "a.txt", "old\n");

    // The app ended just after the user had stopped the agent.
    std::stop_source app;
    app.request_stop();
    providers::Run stopped{test.profile, work("stopped", "full"), test.active.begin("run:stopped")};
    test.active.stop("run:stopped", "user");
    record_changes(stopped, false, app.get_token());
    EXPECT_TRUE(base::flag(stopped.task(), "changesUnknown"));

    // The app was killed during this run.
    Json killed = work("w", "full");
    killed.update({{"status", "interrupted"}, {"changesUnknown", true}});
    store::save_record(*test.lock(), Table::tasks, killed);
    base::write_file(folder / "b.txt", "half\n");
    base::write_file(folder / ".claude", "");  // left by the sandbox of the killed run
    std::filesystem::permissions(folder / ".claude", std::filesystem::perms{0444});
    record_missing_changes(test.profile);
    task = load(Table::tasks, "w");
    EXPECT_EQ(task["changes"], Json::parse(R"([{"path":"b.txt","status":"A"}])"));
    EXPECT_FALSE(task.contains("changesUnknown"));

    // Changes that can't be listed can still be applied.
    Json in_copy = work("x", "full");
    in_copy.update({{"checkpoint", std::string(40, '0')}, {"sandbox", folder.string()}});
    task = run(in_copy, {answer("Done")}, "completed");
    EXPECT_FALSE(base::text(task, "changesError").empty());
    EXPECT_TRUE(base::flag(task, "pendingMerge"));

    // A run that stops before its work copy exists has nothing to apply, and there is nothing to warn about.
    Json without_copy = work("y", "full");
    without_copy.update({{"checkpoint", std::string(40, '0')}, {"sandbox", (folder / "none").string()}});
    task = run(without_copy, {failure("Run cancelled")}, "failed");
    EXPECT_FALSE(task.contains("changesError")) << task;
    restore_points::finish_maintenance();
}

// Migration: earlier versions could leave half of a work copy, which differs only by missing files.
TEST_F(TaskExecution, DiscardsPartialWorkCopiesOfEarlierVersions) {
    const std::filesystem::path folder = test.folder.path / "work";
    std::filesystem::create_directories(folder);
    for (const char* const name : {"a.txt", "b.txt"})
        base::write_file(folder / name, "old\n");
    const std::string point = restore_points::create_restore_point(test.profile.folder, folder, "Before");
    const auto leave = [&](const char* id, const Json& more) {
        const std::filesystem::path copy = test.folder.path / "sandboxes" / id;
        restore_points::create_run_work_copy(test.profile.folder, folder, point, copy);
        std::filesystem::remove(copy / "a.txt");
        Json task = {{"id", id},
                     {"status", "interrupted"},
                     {"checkpoint", point},
                     {"workingFolderCanonical", folder.string()},
                     {"sandbox", copy.string()}};
        task.update(more);
        store::save_record(*test.lock(), Table::tasks, task);
        return copy;
    };
    const Json listed = {{"pendingMerge", true}, {"changes", {{{"status", "D"}, {"path", "a.txt"}}}}};
    leave("half", {{"changesUnknown", true}});
    leave("listed", listed);
    base::write_file(leave("worked", listed) / "b.txt", "new\n");
    mark_doubtful_copies(*test.lock());
    EXPECT_FALSE(base::flag(load(Table::tasks, "listed"), "pendingMerge"));
    record_missing_changes(test.profile);
    for (const char* const id : {"half", "listed"}) {
        const Json task = load(Table::tasks, id);
        EXPECT_FALSE(task.contains("changes") || base::flag(task, "pendingMerge")) << task;
        EXPECT_FALSE(std::filesystem::exists(base::text(task, "sandbox")));
    }
    EXPECT_EQ(load(Table::tasks, "worked")["changes"].size(), 2);

    leave("today's", {{"changesUnknown", true}});
    mark_doubtful_copies(*test.lock());
    record_missing_changes(test.profile);
    EXPECT_TRUE(base::flag(load(Table::tasks, "today's"), "pendingMerge"));
    restore_points::finish_maintenance();
}

TEST_F(TaskExecution, KeepsAnAnswerInTheTaskIfSavingItFails) {
    test.lock()->run_script("ALTER TABLE model_usage RENAME TO away;");
    const Json task = run({{"id", "t"}}, {answer("Precious")}, "save-failed");
    EXPECT_EQ(task["status"], "failed");
    EXPECT_EQ(task["output"], "Precious");
    EXPECT_THAT(task["error"].get<std::string>(), HasSubstr("local saving failed"));
    EXPECT_THAT(answers(), IsEmpty());
    EXPECT_THAT(test.desktop.notifications(), IsEmpty());
    EXPECT_THAT(test.active.keys(), IsEmpty());
}

TEST_F(TaskExecution, RetriesSavingUntilTheWorkspaceIsWritable) {
    const Turn precious = [this](providers::Run& run) {
        test.lock()->run_script("ALTER TABLE task_events RENAME TO away;");
        return answer("Precious")(run);
    };
    const auto unsaved = test.folder.path / "unsaved-runs" / "t";
    auto repair = std::async(std::launch::async, [&] {
        EXPECT_FALSE(test.wait_for("t", "save-failed").is_null());
        EXPECT_TRUE(std::filesystem::exists(unsaved));
        test.lock()->run_script("ALTER TABLE away RENAME TO task_events;");
    });
    run({{"id", "t"}}, {precious}, "completed");
    EXPECT_THAT(answers(), ElementsAre("Precious"));
    EXPECT_FALSE(std::filesystem::exists(unsaved));

    // The answer is also saved if the app ended first.
    Json task = load(Table::tasks, "t");
    task["id"] = "u";
    store_unsaved_run(test.profile.folder, task);
    save_unsaved_runs(test.profile);
    EXPECT_THAT(answers(), ElementsAre("Precious", "Precious"));
    EXPECT_EQ(load(Table::tasks, "u")["status"], "completed");
    EXPECT_TRUE(std::filesystem::is_empty(unsaved.parent_path()));

    // The run is saved only once if the app ended before it removed the file.
    store_unsaved_run(test.profile.folder, load(Table::tasks, "u"));
    save_unsaved_runs(test.profile);
    EXPECT_EQ(answers().size(), 2);
    EXPECT_TRUE(std::filesystem::is_empty(unsaved.parent_path()));
}

}  // namespace
