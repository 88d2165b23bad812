#include "planning/plans.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include "base/time.h"
#include "store/failure_of.h"
#include "store/records.h"
#include "store/test_workspace.h"

using namespace planning;
using store::Table;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

struct Plans : testing::Test {
    Plans() {
        for (const char* const id : {"ada", "Ada"})
            store::save_record(db, Table::agents, {{"id", id}});
    }
    std::vector<std::string> titles(std::string_view agent) {
        std::vector<std::string> found;
        for (const store::Record& plan : plans_of(db, agent))
            found.emplace_back(base::text(*plan, "title"));
        return found;
    }

    TestWorkspace test;
    store::Workspace::Guard guard = test.lock();
    store::Connection& db = *guard;
    base::TestClock clock{1000};
};

TEST_F(Plans, KeepEarlierVersions) {
    for (int i = 1; i <= 12; ++i) {
        clock.advance(1);
        save_plan(db, "ada", i == 1 ? "LAUNCH" : " Launch ", std::to_string(i), i % 2 ? "user" : "agent");
    }
    const Json plan = *plans_of(db, "ada").front();
    EXPECT_EQ(plan["title"], "LAUNCH");
    EXPECT_EQ(plan["text"], "12");
    EXPECT_EQ(plan["updatedBy"], "agent");
    ASSERT_EQ(plan["versions"].size(), 10u);
    EXPECT_EQ(plan["versions"][0], (Json{{"text", "11"}, {"at", 1011}, {"by", "user"}}));
    EXPECT_EQ(plan["versions"][9]["text"], "2");
    EXPECT_EQ(save_plan(db, "ada", "launch", "12", "user"), plan);  // the text is unchanged

    const std::string id = plan["id"];
    EXPECT_EQ(restore_plan(db, "ada", id, 0)["text"], "11");
    EXPECT_EQ(restore_plan(db, "ada", id, 0)["text"], "12");
    const std::pair<Json, const char*> cases[] = {{"0", "Choose a version"},
                                                  {-1, "Choose a version"},
                                                  {1.0, "Choose a version"},
                                                  {10, "Unknown version"}};
    for (const auto& [version, error] : cases)
        EXPECT_EQ(failure_of([&] { restore_plan(db, "ada", id, version); }), error) << version;
    EXPECT_EQ(failure_of([&] { restore_plan(db, "Ada", id, 0); }), "Unknown plan");
}

TEST_F(Plans, HaveStepsThatCanBeTicked) {
    const auto text_with = [](char first, char second, char last) {
        return fmt::format(
            "# Trip\n- [{}] Date\n  * [{}]  Hostel [ ]\n- [] no\n-[ ] no\n- [ ]\n"
            "```\n- [ ] code\n```\n~~~\n- [ ] Date\n~~~\n> 12. [{}] **Date**\n",
            first, second, last);
    };
    const Json plan = save_plan(db, "ada", "Trip", text_with('x', ' ', ' '), "agent");
    const std::string id = plan["id"];
    EXPECT_EQ(tick_step(db, "ada", id, {"Date"}, false)["text"], text_with(' ', ' ', ' '));
    EXPECT_EQ(tick_step(db, "ada", id, {"Hostel [ ]"}, true)["text"], text_with(' ', 'x', ' '));
    const Json ticked = tick_step(db, "ada", id, {"Date", 1}, true);
    EXPECT_EQ(ticked["text"], text_with(' ', 'x', 'x'));
    EXPECT_EQ(ticked["updatedBy"], "user");
    ASSERT_EQ(ticked["versions"].size(), 1u) << "consecutive ticks share one version";
    EXPECT_EQ(ticked["versions"][0]["text"], plan["text"]);
    for (const Step& step : {Step{"Date", 2}, Step{"Date", -1}, Step{"code"}, Step{"Dat"}})
        EXPECT_EQ(tick_step(db, "ada", id, step, true), ticked) << step.text << step.occurrence;
    EXPECT_EQ(failure_of([&] { tick_step(db, "Ada", id, {"Date"}, true); }), "Unknown plan");

    const Json rewritten = save_plan(db, "ada", "Trip", text_with('x', 'x', 'x'), "agent");
    EXPECT_EQ(tick_step(db, "ada", id, {"Date"}, false)["versions"][0]["text"], rewritten["text"]);
}

TEST_F(Plans, BelongToOneAgentAndHaveUniqueTitles) {
    const std::string launch = save_plan(db, "ada", "Launch", "a", "user")["id"];
    clock.advance(1);
    save_plan(db, "ada", "Budget \"27\"", "b", "user");
    save_plan(db, "Ada", "Launch", "c", "user");
    EXPECT_THAT(titles("ada"), ElementsAre("Budget \"27\"", "Launch"));
    EXPECT_THAT(describe_plans(plans_of(db, "ada")),
                HasSubstr("instructions): \"Budget '27'\", \"Launch\". Read"));
    EXPECT_THAT(describe_plans(plans_of(db, "")), HasSubstr("You have no plans yet."));

    EXPECT_EQ(failure_of([&] { rename_plan(db, "ada", launch, "BUDGET \"27\""); }),
              "Another plan already has this name");
    rename_plan(db, "ada", launch, "launch");
    rename_plan(db, "Ada", launch, "Stolen");
    delete_plan(db, "Ada", launch);
    EXPECT_THAT(titles("ada"), ElementsAre("Budget \"27\"", "launch"));
    delete_plan(db, "ada", launch);
    EXPECT_THAT(titles("ada"), ElementsAre("Budget \"27\""));
    EXPECT_EQ(all_plans(db).size(), 2u);

    for (int i = 0; i < 11; ++i)
        save_plan(db, "ada", std::to_string(i), "", "agent");
    EXPECT_THAT(titles("ada"),
                ElementsAre("Budget \"27\"", "0", "1", "2", "3", "4", "5", "6", "7", "8", "9", "10"))
        << "plans of the same second keep their order";
    EXPECT_EQ(failure_of([&] { save_plan(db, "ada", "One more", "", "agent"); }),
              "An agent keeps at most 12 plans; delete one first");
    EXPECT_EQ(failure_of([&] { save_plan(db, "ada", " \n", "", "agent"); }), "Give the plan a name");
    EXPECT_EQ(failure_of([&] { save_plan(db, "eve", "x", "", "agent"); }), "The agent no longer exists");
}

}  // namespace
