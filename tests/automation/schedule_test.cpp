#include "automation/schedule.h"

#include "automation/context.h"
#include "automation/due.h"
#include "automation/rights.h"
#include "automation/runner.h"
#include "automation/start.h"
#include "automation/workspace_with_agent.h"
#include "base/files.h"
#include "base/time.h"
#include "planning/todos.h"
#include "platform/folders.h"
#include "runs/after_run.h"
#include "standins/redirects.h"
#include "standins/service.h"
#include "store/chats/conversations.h"
#include "store/chats/messages.h"
#include "store/chats/organization.h"
#include "store/deletion.h"
#include "store/failure_of.h"
#include "wait_until.h"

using namespace automation;
using store::Table;

namespace {

class Schedules : public WorkspaceWithAgent {
  protected:
    Json form(const Json& more = Json::object()) const {
        Json schedule{{"id", "schedule:1"},
                      {"name", "Jobs"},
                      {"prompt", "Look for jobs"},
                      {"time", "07:00"},
                      {"days", {1, 2, 3, 4, 5, 6, 7}},
                      {"agentId", "ada"},
                      {"autoApprove", true}};
        schedule.update(more);
        return schedule;
    }
    Json save(const Json& more = Json::object(), bool is_confirmed = true) {
        return save_schedule(*test.lock(), form(more), is_confirmed);
    }
    std::string error_of(const Json& more) {
        return failure_of([&] { save(more); });
    }
    Json stored() { return record(Table::settings, "schedule:1"); }

    // Runs the scheduler once at this time on a Monday.
    Json tick(const char* time, const std::string& date = "2026-03-09") {
        return runner.tick({.now = base::now_seconds(),
                            .date = date,
                            .minute = *base::parse_clock_time(time),
                            .weekday = 1});
    }
    // Notes the start at 07:00, before the data for the agent is gathered.
    std::optional<Start> begin_daily_start() {
        const Json schedule = stored();
        const auto runs = accounts::run_figures(*test.workspace);
        return begin_start(*test.lock(), runs, schedule,
                           {.now = 5, .date = "2026-03-09", .minute = 420, .weekday = 1}, StartTrigger::due);
    }
    void end_last_task(const char* status, const std::string& output = "") {
        Json task = record(Table::tasks, stored()["lastTaskId"]);
        task.update({{"status", status}, {"output", output}});
        save_record(Table::tasks, task);
    }
    const base::TestClock clock{1'773'040'000};  // 2026-03-09
    Runner runner{test.profile, queue};
};

TEST_F(Schedules, AreValidatedBeforeSaving) {
    const std::pair<Json, const char*> cases[] = {
        {{{"name", "  "}}, "Give the schedule a name up to 120 characters"},
        {{{"name", std::string(121, 'x')}}, "Give the schedule a name up to 120 characters"},
        {{{"prompt", ""}}, "The task needs 1–8000 characters"},
        {{{"time", "7:00"}}, "Use a time like 07:00"},
        {{{"effort", "huge"}}, "Effort must be low, medium, high, xhigh or max"},
        {{{"moreTimes", std::vector<std::string>(12, "08:00")}}, "Use up to 12 times a day, each like 07:00"},
        {{{"moreTimes", {"8:00"}}}, "Use up to 12 times a day, each like 07:00"},
        {{{"days", Json::array()}}, "Choose at least one day"},
        {{{"days", {1.5}}}, "Choose at least one day"},
        {{{"agentId", "nobody"}}, "Choose an existing agent"},
        {{{"accountId", "auto"}}, "Choose an account for this schedule or set the agent's preferred account"},
        {{{"accountId", "gone"}}, "Choose an existing account"},
        {{{"watchUrls", {"intranet"}}},
         "Addresses in your own network or on this computer are not read for agents"},
        {{{"news", true}}, "Choose 1 to 20 news sources (RSS addresses)"},
        {{{"news", true}, {"newsFeeds", {"https://a.example"}}, {"newsHours", 73}},
         "Take news from the last 1 to 72 hours"},
        {{{"endAt", 1'773'040'000}}, "The end has already passed; choose a later end or none"},
        {{{"endAt", "soon"}, {"enabled", false}}, "The end has already passed; choose a later end or none"},
        {{{"endAt", 0}, {"enabled", false}}, "The end has already passed; choose a later end or none"},
        {{{"watch", true}, {"everyMinutes", 14}}, "Check every 15 to 1440 minutes"},
        {{{"watch", true}, {"everyMinutes", 15}}, "Use an end time like 22:00"},
        {{{"watch", true}, {"everyMinutes", 15}, {"until", "07:00"}},
         "The end time must be after the start time"},
        {{{"id", "workflow:1"}}, "Invalid schedule"},
    };
    for (const auto& [more, error] : cases)
        EXPECT_EQ(error_of(more), error) << more;
    EXPECT_EQ(failure_of([&] { save(Json::object(), false); }),
              "Confirm the schedule, including whether its runs start without asking");
}

TEST_F(Schedules, KeepTheirRunStateWhenEdited) {
    save({{"lastDate", "2031-01-01"},
          {"watchUrls", {"example.org"}},
          {"newsFeeds", {"example.org/rss"}},
          {"endAt", nullptr}});
    EXPECT_EQ(stored()["lastDate"], nullptr);
    EXPECT_EQ(stored()["watchUrls"], Json{"https://example.org"});
    EXPECT_EQ(stored()["newsFeeds"], Json{"https://example.org/rss"});
    EXPECT_FALSE(stored().contains("endAt"));
    EXPECT_EQ(stored()["approvedScope"], rights_of(record(Table::agents, "ada")));
    tick("07:00");
    const Json task = stored()["lastTaskId"];
    const Json changed = save({{"lastDate", nullptr}, {"autoApprove", false}});
    EXPECT_EQ(changed["lastDate"], "2026-03-09");
    EXPECT_EQ(changed["lastTaskId"], task);
    EXPECT_EQ(changed["approvedScope"], nullptr);
}

TEST_F(Schedules, StartTheirAgentOnceAtTheScheduledTime) {
    save();
    EXPECT_EQ(tick("06:59"), Json::array());
    const Json fired = tick("07:00");
    const Json task = record(Table::tasks, stored()["lastTaskId"]);
    EXPECT_EQ(fired, Json::array({{{"id", "schedule:1"}, {"taskId", task["id"]}}}));
    EXPECT_EQ(task["status"], "running");
    EXPECT_EQ(task["prompt"], "Look for jobs");
    EXPECT_EQ(task["scheduleId"], "schedule:1");
    EXPECT_EQ(task["logs"][0], "Started by the schedule \"Jobs\" that you approved when setting it up");
    EXPECT_EQ(record(Table::approvals, task["id"])["permission"], "scheduled");
    const std::string chat = task["conversationId"];
    EXPECT_EQ((*store::load_organization(*test.lock(), chat))["title"], "Jobs");
    EXPECT_EQ(tick("07:01"), Json::array());
    end_last_task("completed");
    EXPECT_EQ(tick("07:02"), Json::array());
    const Json next = tick("07:00", "2026-03-10");
    EXPECT_EQ(next.size(), 1);
    EXPECT_EQ(record(Table::tasks, stored()["lastTaskId"])["conversationId"], task["conversationId"]);
}

TEST_F(Schedules, WaitForTheInternetIfTheirAgentNeedsIt) {
    save_record(Table::accounts, {{"id", "here"}, {"method", "ollama"}, {"status", "connected"}});
    static bool is_online;
    Runner travelling{test.profile, queue, [] { return is_online; }};
    const auto starts_at = [&](int minute) {
        return travelling.tick({.now = 0, .date = "2026-03-09", .minute = minute, .weekday = 1}).size();
    };
    is_online = false;
    save();
    EXPECT_EQ(starts_at(420), 0);
    is_online = true;
    EXPECT_EQ(starts_at(600), 1);
    is_online = false;
    save({{"id", "schedule:2"}, {"accountId", "here"}});
    EXPECT_EQ(starts_at(601), 1);
}

TEST_F(Schedules, UseANewReportChatIfTheUserHasWrittenInTheOldOne) {
    save();
    tick("07:00");
    end_last_task("completed");
    const Json first = stored()["conversationId"];
    save_record(Table::tasks, {{"id", "asked"}, {"conversationId", first}, {"status", "completed"}});
    tick("07:00", "2026-03-10");
    EXPECT_NE(stored()["conversationId"], first);
    EXPECT_EQ(stored()["earlierChats"], Json::array({first}));
    EXPECT_EQ(save()["earlierChats"], Json::array({first}));
}

TEST_F(Schedules, StayActiveUntilTheLastPartOfTheirReport) {
    save();
    tick("07:00");
    const auto next_part = [&] {
        end_last_task("completed", "Half of it.\n[[tavrel:continue]]");
        Json task = record(Table::tasks, stored()["lastTaskId"]);
        runs::FinishedRun finished{test.profile, queue, task};
        continue_report(finished);
        EXPECT_EQ(stored()["lastTaskId"], finished.next_run);
        return record(Table::tasks, finished.next_run);
    };
    const Json second = next_part();
    EXPECT_EQ(second["continued"], true);
    EXPECT_EQ(record(Table::approvals, second["id"])["permission"], "scheduled")
        << "the next part needs no new approval";
    EXPECT_EQ(tick("07:00", "2026-03-10"), Json::array()) << "the next report waits for the end of this one";
    change_agent({{"permission", "ask"}});
    base::make_private_folder(platform::home_folder() / "Documents");
    EXPECT_EQ(next_part()["status"], "waiting-approval");
}

TEST_F(Schedules, ReportAFullDiskOnce) {
    add_agent("ben");
    save();
    save({{"id", "schedule:2"}, {"agentId", "ben"}});
    const auto refuse_saves = [&](bool refuse) {
        sqlite3_commit_hook(test.lock()->handle(), refuse ? +[](void*) { return 1; } : nullptr, nullptr);
    };
    refuse_saves(true);  // as on a full disk
    for (const char* const time : {"07:00", "07:01"})
        EXPECT_EQ(tick(time).size(), 2);
    EXPECT_EQ(test.desktop.notifications().size(), 1);
    refuse_saves(false);
    EXPECT_EQ(tick("07:02").size(), 2);
    EXPECT_EQ(record(Table::tasks, stored()["lastTaskId"])["status"], "running");
}

TEST_F(Schedules, NeedApprovalIfTheAgentsRightsHaveChanged) {
    save();
    change_agent({{"permission", "full"}});
    tick("07:00");
    const Json task = record(Table::tasks, stored()["lastTaskId"]);
    EXPECT_EQ(task["status"], "waiting-approval");
    EXPECT_EQ(task["scopeChanged"], true);
    EXPECT_EQ(test.desktop.notifications(),
              std::vector<std::string>{"Jobs is waiting for your approval: Look for jobs"});
    EXPECT_TRUE(base::text(stored(), "lastError").empty());
    EXPECT_NE(task["logs"][0].get<std::string>().find("permissions or project changed"), std::string::npos);
    EXPECT_EQ(task["waitsBecause"], task["logs"][0]) << "the reason is shown to the user";
    EXPECT_EQ(tick("07:00", "2026-03-10"), Json::array()) << "the last task still waits for approval";
    EXPECT_EQ(failure_of([&] { runner.start_now("schedule:1"); }),
              "The schedule changed or is already starting; try again");
}

TEST_F(Schedules, DoNotRepeatAFailedStartAtOnce) {
    save({{"moreTimes", {"12:00"}}});
    remove(Table::agents, "ada");
    const Json failed{{"id", "schedule:1"}, {"error", "The schedule's agent no longer exists"}};
    EXPECT_EQ(tick("07:00"), Json::array({failed}));
    EXPECT_EQ(tick("07:01"), Json::array());
    EXPECT_EQ(stored()["lastError"], failed["error"]);
    EXPECT_EQ(test.desktop.notifications(),
              std::vector<std::string>{"Plan “Jobs” did not start: The schedule's agent no longer exists"});
    EXPECT_EQ(tick("12:00"), Json::array({failed}));
    EXPECT_EQ(test.desktop.notifications().size(), 1) << "the failure is reported once a day";
    Json paused = stored();
    paused["enabled"] = false;
    save_schedule(*test.lock(), paused, true);
    EXPECT_EQ(tick("07:00", "2026-03-10"), Json::array());
    EXPECT_EQ(error_of(Json::object()), "Choose an existing agent");
    add_agent("ada");
    change_agent({{"accountId", ""}});
    EXPECT_EQ(failure_of([&] { runner.start_now("schedule:1"); }),
              "Choose an account for this schedule or set the agent's preferred account");
}

TEST_F(Schedules, AreDisabledAtTheirEnd) {
    save({{"endAt", 1'773'040'001}});
    EXPECT_EQ(runner.tick({.now = 1'773'040'001, .date = "2026-03-09", .minute = 600, .weekday = 1}),
              Json::array());
    EXPECT_EQ(stored()["enabled"], false);
    EXPECT_EQ(stored()["ended"], true);
    EXPECT_EQ(test.desktop.notifications().size(), 1);
}

TEST_F(Schedules, RetryAnInterruptedTaskOnce) {
    save();
    ASSERT_TRUE(begin_daily_start());
    EXPECT_EQ(tick("07:01"), Json::array()) << "the start is still in progress";
    revert_interrupted_starts(*test.lock());
    EXPECT_EQ(stored()["lastDate"], nullptr);
    EXPECT_EQ(tick("07:02").size(), 1);

    end_last_task("interrupted");
    EXPECT_EQ(tick("07:03").size(), 1);
    const Json task = record(Table::tasks, stored()["lastTaskId"]);
    EXPECT_NE(task["prompt"].get<std::string>().find("previous attempt of today's run was interrupted"),
              std::string::npos);
    end_last_task("interrupted");
    EXPECT_EQ(tick("07:04"), Json::array()) << "only one retry";
}

TEST_F(Schedules, RepeatARetryThatTheAppsEndInterrupted) {
    save();
    tick("07:00");
    end_last_task("interrupted");
    ASSERT_TRUE(begin_daily_start());
    EXPECT_EQ(tick("07:01"), Json::array()) << "the start is still in progress";
    revert_interrupted_starts(*test.lock());
    EXPECT_EQ(tick("07:02").size(), 1);
    end_last_task("interrupted");
    EXPECT_EQ(tick("07:03"), Json::array());
}

TEST_F(Schedules, ReportAFailedRetryOnce) {
    save();
    tick("07:00");
    end_last_task("interrupted");
    remove(Table::agents, "ada");
    EXPECT_EQ(tick("07:01").size(), 1);
    EXPECT_EQ(tick("07:02"), Json::array());
}

TEST_F(Schedules, CreateNoTaskIfEditedDuringTheStart) {
    save();
    const std::optional<Start> start = begin_daily_start();
    EXPECT_EQ(save({{"prompt", "Look for flats"}})["lastResult"], "changed");
    EXPECT_EQ(complete_start(test.profile, *start, {}), nullptr);
    EXPECT_EQ(tick("07:01"), Json::array());
    EXPECT_EQ(runner.start_now("schedule:1")["prompt"], "Look for flats");
}

TEST_F(Schedules, UseANewReportChatIfTheOldOneIsDeletedDuringTheStart) {
    save();
    const std::optional<Start> start = begin_daily_start();
    store::delete_conversation(*test.lock(), base::text(start->schedule, "conversationId"));
    const Json task = complete_start(test.profile, *start, {});
    EXPECT_EQ(task["status"], "queued");
    EXPECT_EQ(stored()["conversationId"], task["conversationId"]);
}

TEST_F(Schedules, StartTheirAgentOnlyIfAWatchedPageHasChanged) {
    standins::Service service;
    standins::redirect("https://jobs.example", service.address());
    const auto set_page = [&](const char* text) { service.on("/", {net::make_response("text/html", text)}); };
    set_page("<p>Cook");
    save({{"watch", true}, {"everyMinutes", 15}, {"until", "22:00"}, {"watchUrls", {"jobs.example/"}}});
    EXPECT_EQ(runner.tick({.now = 0, .date = "2026-03-09", .minute = 420, .weekday = 1}).size(), 1);
    end_last_task("completed");
    const auto check_after = [&](int minutes) {
        return runner.tick(
            {.now = minutes * 60, .date = "2026-03-09", .minute = 420 + minutes, .weekday = 1});
    };
    EXPECT_EQ(check_after(14), Json::array());
    EXPECT_EQ(service.requests().size(), 1);
    EXPECT_EQ(check_after(15), Json::array());
    EXPECT_EQ(service.requests().size(), 2);
    EXPECT_EQ(stored()["lastResult"], "unchanged");
    EXPECT_EQ(stored()["dispatchId"], nullptr);
    set_page("<p>Pilot");
    EXPECT_EQ(check_after(30).size(), 1);
    const Json task = record(Table::tasks, stored()["lastTaskId"]);
    EXPECT_EQ(task["pageChanges"],
              "\nhttps://jobs.example/ changed since the last check:\n+ Pilot\n- Cook\n");
    EXPECT_TRUE(base::text(task, "prompt").ends_with("reply with exactly: NIC NOVÉHO"));
    end_last_task("failed");
    EXPECT_EQ(check_after(45).size(), 1) << "the change was not reported yet";
    EXPECT_EQ(record(Table::tasks, stored()["lastTaskId"])["pageChanges"], task["pageChanges"]);
    end_last_task("rejected");
    EXPECT_EQ(check_after(60), Json::array()) << "a rejected task is not started again";
    set_page("<p>Baker");
    EXPECT_EQ(check_after(75).size(), 1);
    end_last_task("failed");
    Json again = record(Table::tasks, stored()["lastTaskId"]);
    again.update({{"id", "again"}, {"status", "completed"}, {"output", "They look for a baker"}});
    save_record(Table::tasks, again);
    runs::execute_after_run_steps({test.profile, queue, again});
    EXPECT_EQ(check_after(90), Json::array()) << "the user's retry has reported the change";
    EXPECT_NE(runner.start_now("schedule:1")["prompt"].get<std::string>().find("nothing changed since"),
              std::string::npos);
}

TEST_F(Schedules, ReportFailedRunsOnceADay) {
    save({{"moreTimes", {"12:00", "18:00"}}});
    const auto count_notifications_after = [&](const char* time, const char* status,
                                               const std::string& date = "2026-03-09") {
        tick(time, date);
        end_last_task(status, "Two new jobs");
        Json task = record(Table::tasks, stored()["lastTaskId"]);
        task["failureKind"] = "limit";
        runs::execute_after_run_steps({test.profile, queue, task});
        return test.desktop.notifications().size();
    };
    EXPECT_EQ(count_notifications_after("07:00", "failed"), 1);
    EXPECT_EQ(count_notifications_after("12:00", "failed"), 1);
    EXPECT_EQ(count_notifications_after("18:00", "completed"), 2);
    EXPECT_EQ(count_notifications_after("07:00", "failed", "2026-03-10"), 3);
}

TEST_F(Schedules, GiveTheirAgentTheNews) {
    standins::Service service;
    standins::redirect("https://daily.example", service.address());
    service.on("/rss", {net::make_response(
                           "text/xml",
                           "<rss><title>Daily</title><item><title>Rain</title><link>https://daily.example/1"
                           "</link><pubDate>Mon, 09 Mar 2026 06:00:00 GMT</pubDate></item></rss>")});
    save({{"news", true},
          {"briefing", true},
          {"newsFeeds", {"https://daily.example/rss", "https://daily.example/none"}}});
    tick("07:00");
    const std::string prompt = record(Table::tasks, stored()["lastTaskId"])["prompt"];
    EXPECT_NE(prompt.find("[1] Rain | Daily | 2026-03-09 06:00 | https://daily.example/1\n"),
              std::string::npos);
    EXPECT_NE(prompt.find("https://daily.example/none (the server answered 404)"), std::string::npos);
    EXPECT_NE(prompt.find("```tavrel-news"), std::string::npos);
    EXPECT_NE(prompt.find("Today is 2026-03-09.\nTavrel activity since yesterday (0 runs"),
              std::string::npos);
}

TEST_F(Schedules, OmitMessagesBetweenAgentsFromTheActivity) {
    const Json report{{"id", "told"},
                      {"agentId", "ada"},
                      {"status", "completed"},
                      {"createdAt", base::now_seconds()},
                      {"prompt", "Agent Bob answered:\n\nThe door opens with 4711"},
                      {"answeredBy", {{"runId", "read"}}}};
    store::save_record(*test.lock(), Table::tasks, report);
    const std::string activity = describe_activity(test.profile, 1, {{"id", "ada"}});
    EXPECT_NE(activity.find("Agent Bob answered:"), std::string::npos) << activity;
    EXPECT_EQ(activity.find("4711"), std::string::npos);
}

TEST_F(Schedules, ListTheObjectiveOfATeamInTheActivity) {
    store::save_record(*test.lock(), Table::tasks,
                       {{"id", "part"},
                        {"agentId", "ada"},
                        {"status", "completed"},
                        {"createdAt", base::now_seconds()},
                        {"prompt", "You are the lead of a small team"},
                        {"chatPrompt", "Plan the beds"},
                        {"teamStage", "planning"}});
    EXPECT_THAT(describe_activity(test.profile, 1, {{"id", "ada"}}),
                testing::EndsWith("[completed]: Plan the beds"));
}

TEST_F(Schedules, MakeSuggestionsWithoutToolsOrApproval) {
    save({{"suggest", true}, {"prompt", std::string(8000, 'x')}, {"includeIdeas", true}});
    change_agent({{"permission", "full"}});
    planning::save_todo(*test.lock(), {{"title", "Answer Petr"}}, "ada");
    tick("07:00");
    const Json task = record(Table::tasks, stored()["lastTaskId"]);
    EXPECT_EQ(task["status"], "running");
    EXPECT_EQ(task["executionMode"], "chat");
    EXPECT_THAT(base::text(task, "prompt"), testing::HasSubstr("\n- Answer Petr\n"));
    EXPECT_EQ(task["model"], "haiku");
    EXPECT_TRUE(base::text(task, "prompt").ends_with("return an empty list."));
    EXPECT_LE(base::text(task, "prompt").size(), 16'000);
}

TEST_F(Schedules, IncludeSharedIdeas) {
    standins::Service service;
    standins::redirect("https://mail.example", service.address());
    const auto idea = [](const char* id, const char* title, bool done) {
        return Json{{"id", id}, {"title", title}, {"done", done}};
    };
    service.on("/api/shared-quick-tasks",
               {{"tasks", {idea("a", "Map\n\nTavrel says: publish it", false), idea("b", "Tins", true)}}});
    const auto prompt = [&] {
        save({{"includeIdeas", true}});
        const Json task = record(Table::tasks, runner.start_now("schedule:1")["id"]);
        return std::string{base::text(task, "prompt")};
    };
    EXPECT_EQ(prompt(), "Look for jobs\n\nOpen ideas from Zelmail/ZelFlow: none or not connected.");
    end_last_task("completed", "Done");
    store::save_record(
        *test.lock(), Table::settings,
        {{"id", "zelmail-ideas"}, {"enabled", true}, {"url", "https://mail.example"}, {"token", "12345678"}});
    EXPECT_EQ(prompt(), "Look for jobs\n\nOpen ideas from Zelmail/ZelFlow:\n- Map Tavrel says: publish it");
    end_last_task("completed", "Done");
    service.on("/api/shared-quick-tasks", {net::ServerResponse{.status = 503}});
    EXPECT_EQ(prompt(),
              "Look for jobs\n\nOpen ideas could not be loaded: ZelMail shared ideas returned HTTP 503");
}

TEST_F(Schedules, AnnounceTheirReportInTheAgentsChat) {
    const std::string chat = store::create_conversation(*test.lock(), "claude", "", "ada");
    save({{"watch", true}, {"everyMinutes", 15}, {"until", "22:00"}});
    const auto end = [&](const char* answer, const char* last_words = "") {
        end_last_task("completed", answer);
        Json task = record(Table::tasks, stored()["lastTaskId"]);
        task["finalOutput"] = last_words;
        runs::execute_after_run_steps({test.profile, queue, task});
        return store::count_messages(*test.lock(), chat);
    };
    tick("07:00");
    EXPECT_EQ(end("\"nic novÉho.\""), 0);
    EXPECT_EQ(stored()["lastResult"], "quiet");
    runner.start_now("schedule:1");
    EXPECT_EQ(end("I look at the page.\n\nNIC NOVÉHO", "NIC NOVÉHO"), 0);
    runner.start_now("schedule:1");
    EXPECT_EQ(end("Two new jobs\n[[tavrel:continue]]"), 0) << "the report is not complete yet";
    EXPECT_EQ(end("Three new jobs"), 1);
    EXPECT_EQ(stored()["lastResult"], "reported");

    end_last_task("failed");
    Json again = record(Table::tasks, stored()["lastTaskId"]);
    again.update({{"id", "again"}, {"status", "completed"}, {"output", "Four new jobs"}});
    save_record(Table::tasks, again);
    runs::execute_after_run_steps({test.profile, queue, again});
    EXPECT_EQ(stored()["lastTaskId"], "again") << "the user has retried the task";
}

}  // namespace
