#include "automation/proposals.h"

#include <gmock/gmock.h>

#include "automation/workspace_with_agent.h"
#include "store/chats/conversations.h"
#include "store/chats/messages.h"
#include "store/failure_of.h"
#include "tools/agents/request_folder.h"
#include "tools/agents/request_log.h"

using namespace automation;
using store::Table;

namespace {

// Carries out requests that the agent Ada made with propose_schedule in one run.
class Proposals : public WorkspaceWithAgent {
  protected:
    Json run_with_requests(const std::vector<Json>& requests) {
        const std::string chat = store::create_conversation(*test.lock(), "claude", "", "ada");
        const auto folder = agent_tools::request_folder(test.profile.folder, "t");
        base::make_private_folder(folder);
        for (const Json& request : requests)
            agent_tools::log_request(folder, {{"kind", "schedule"}, {"request", request}});
        Json task{
            {"id", "t"},         {"agentId", "ada"},     {"conversationId", chat}, {"accountId", "other"},
            {"prompt", "Watch"}, {"status", "completed"}};
        save_record(Table::tasks, task);
        runs::FinishedRun run{test.profile, queue, task};
        agents::handle_requests(run);
        return record(Table::tasks, "t");
    }
    std::string propose() { return run_with_requests({watch})["scheduleProposals"][0]; }
    const Json watch{{"name", "Flats"},    {"task", "Is there a balcony?"},
                     {"kind", "watch"},    {"days", {1, 2}},
                     {"time", "08:00"},    {"until", "20:00"},
                     {"everyMinutes", 60}, {"urls", {"example.org/flats"}}};
    const Json daily{{"name", "Mail"}, {"task", "Read"},  {"kind", "daily"},
                     {"days", {1}},    {"time", "08:00"}, {"moreTimes", Json::array({"12:00"})}};
};

TEST_F(Proposals, BecomeSchedulesWhenConfirmed) {
    const std::string id = propose();
    EXPECT_EQ(failure_of([&] {
                  confirm_proposal(*test.lock(), {{"id", id}});
              }),
              "Confirm the schedule, including whether its runs start without asking");
    const Json schedule =
        confirm_proposal(*test.lock(), {{"id", id}, {"confirmed", true}, {"autoApprove", true}});
    EXPECT_EQ(record(Table::settings, schedule["id"]), schedule);
    EXPECT_EQ(schedule["watchUrls"], Json{"https://example.org/flats"});
    EXPECT_EQ(schedule["prompt"], "Is there a balcony?");
    EXPECT_EQ(schedule["autoApprove"], true);
    EXPECT_EQ(record(Table::settings, id)["scheduleId"], schedule["id"]);
    EXPECT_EQ(failure_of([&] {
                  dismiss_proposal(*test.lock(), {{"id", id}});
              }),
              "This suggestion was already answered");
    const std::string next = propose();
    const Json asks =
        confirm_proposal(*test.lock(), {{"id", next}, {"confirmed", true}, {"autoApprove", false}});
    EXPECT_EQ(asks["autoApprove"], false) << "the user wants to approve each run";
}

TEST_F(Proposals, CanBeEditedOrDismissed) {
    const Json task = run_with_requests({watch, daily, daily});
    ASSERT_EQ(task["scheduleProposals"].size(), 2u);  // limit for one run
    const Json schedule = edit_proposal(*test.lock(), {{"id", task["scheduleProposals"][1]}});
    EXPECT_EQ(schedule["moreTimes"], Json{"12:00"});
    EXPECT_TRUE(record(Table::settings, schedule["id"]).is_null());
    dismiss_proposal(*test.lock(), {{"id", task["scheduleProposals"][0]}});
    EXPECT_EQ(record(Table::settings, task["scheduleProposals"][0])["status"], "cancelled");
    EXPECT_EQ(failure_of([&] { edit_proposal(*test.lock(), {{"id", "ada"}}); }), "Unknown suggestion");
}

TEST_F(Proposals, AreValidated) {
    Json private_page = watch;
    private_page["urls"] = {"https://127.0.0.1/"};
    const Json task = run_with_requests({private_page});
    EXPECT_FALSE(task.contains("scheduleProposals"));
    const Json messages = store::load_messages(*test.lock(), base::text(task, "conversationId"));
    ASSERT_EQ(messages["messages"].size(), 1u);
    EXPECT_THAT(messages["messages"][0]["text"].get<std::string>(), testing::HasSubstr("own network"));
}

}  // namespace
