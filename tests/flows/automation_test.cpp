#include "base/time.h"
#include "flows/end_to_end.h"
#include "standins/redirects.h"

using namespace testing;

namespace {

// Agents that work without being asked, by schedules and workflows.
class Automation : public EndToEndTest {
  protected:
    Automation() {
        standins::redirect("https://daily.example", service.address());
        open_tavrel();
        connect_claude();
        for (const char* const name : {"ada", "ben", "cyd"})
            save("agents", {{"id", name}, {"name", name}, {"role", "x"}, {"accountId", "claude"}});
    }
    Json act(const char* command, const char* action, const Json& payload) {
        return tavrel->call(command, {{"action", action}, {"payload", payload}});
    }
    Json setting(const Json& id) {
        const Json settings = call_workspace("bootstrap")["settings"];
        const auto row = std::ranges::find(settings, id, [](const Json& one) { return one["id"]; });
        return row == settings.end() ? Json() : *row;
    }
    // Waits until the workflow's run has this status and returns it.
    Json wait_for_status(const Json& id, const char* status) {
        Json run;
        wait_until([&] { return (run = setting(id))["status"] == status; }, status);
        return run;
    }
    Json save_schedule(const Json& more) {
        Json schedule{{"id", "schedule:1"},  {"name", "News"},  {"prompt", "Tell me the news"},
                      {"agentId", "ada"},    {"time", "07:00"}, {"days", {1, 2, 3, 4, 5, 6, 7}},
                      {"autoApprove", true}, {"enabled", false}};
        schedule.update(more);
        return act("schedule_action", "save", {{"value", schedule}, {"confirmed", true}});
    }
    void restart() {
        tavrel->kill();
        open_tavrel();
    }
    standins::Service service;
};

TEST_F(Automation, AWorkflowWaitsForApprovalAcrossARestart) {
    const auto step = [](const char* agent) {
        return Json{{"kind", "agent"}, {"agentId", agent}, {"prompt", "Go on"}};
    };
    const Json approval{{"kind", "approve"}, {"text", "Fine?"}};
    const Json workflow =
        act("workflow_action", "save",
            {{"value", {{"name", "Letter"}, {"steps", {step("ada"), step("ben"), approval, step("cyd")}}}}});
    script_claude(answer_with("Dear Ann"));
    const Json run = act("workflow_action", "start", {{"id", workflow["id"]}});
    wait_for_status(run["id"], "waiting");
    restart();
    EXPECT_EQ(setting(run["id"])["status"], "waiting");
    act("workflow_action", "approve", {{"id", run["id"]}, {"note", "With flowers"}});
    EXPECT_EQ(wait_for_status(run["id"], "completed")["finalOutput"], "Dear Ann");
    EXPECT_THAT(last_request(), AllOf(HasSubstr("Dear Ann"), HasSubstr("With flowers")));

    script_claude(report_progress("Dear Bob") + "wait for ever\n");
    const Json cut_off = act("workflow_action", "start", {{"id", workflow["id"]}});
    wait_until([&] { return turns().size() == 4; }, "the agent at work");
    restart();
    EXPECT_EQ(setting(cut_off["id"])["status"], "interrupted");
    EXPECT_THAT(base::text(setting(cut_off["id"]), "error"), HasSubstr("closed during this step"));
}

TEST_F(Automation, ABriefingUsesTodaysFeeds) {
    const std::string now = base::utc_date_time(base::now_seconds() - 3600) + ":00Z";
    service.on("/rss", {net::make_response("text/xml",
                                           "<rss><title>Daily</title><item><title>Rain &amp; wind</title>"
                                           "<link>https://daily.example/1</link><pubDate>" +
                                               now + "</pubDate></item></rss>")});
    save_schedule({{"news", true}, {"newsFeeds", {"https://daily.example/rss"}}});
    const std::string answer = "```tavrel-news\n{\"summary\": \"A wet day.\", \"sections\": []}\n```";
    script_claude(answer_with(answer));
    const Json task = wait_for_end(act("schedule_action", "runNow", {{"id", "schedule:1"}}));
    EXPECT_EQ(task["output"], answer);
    EXPECT_THAT(last_request(), HasSubstr("[1] Rain & wind | Daily | "));
    EXPECT_EQ(tavrel->desktop_call("notify")["body"], "A wet day.");
    EXPECT_EQ(setting("schedule:1")["lastResult"], "reported");
}

TEST_F(Automation, AnInterruptedStartIsRetried) {
    service.on("/rss", standins::silent());
    save_schedule({{"enabled", true}, {"news", true}, {"newsFeeds", {"https://daily.example/rss"}}});
    const Json noon{{"date", "2026-03-09"}, {"minutes", 720}, {"weekday", 1}};
    tavrel->send("schedule_action", {{"action", "tick"}, {"payload", noon}});
    service.wait_for_request();
    EXPECT_EQ(setting("schedule:1")["lastDate"], "2026-03-09");
    restart();
    EXPECT_EQ(setting("schedule:1")["lastDate"], nullptr);
    service.on("/rss", {net::make_response("text/xml", "<rss></rss>")});
    EXPECT_EQ(act("schedule_action", "tick", noon).size(), 1);
    EXPECT_EQ(act("schedule_action", "tick", noon).size(), 0);
}

}  // namespace
