#include "skills/packs.h"

#include <gmock/gmock.h>

#include "chat/record_checks.h"
#include "store/failure_of.h"
#include "store/records.h"
#include "store/test_workspace.h"

using namespace testing;
using store::Table;

namespace {

class RolePacks : public Test {
  protected:
    RolePacks() { store::save_record(*test.lock(), Table::agents, {{"id", "ada"}, {"name", "Ada"}}); }
    static Json pack(int first, int count, const std::string& agent = "ada") {
        Json skills = Json::array();
        for (int i = first; i < first + count; ++i) {
            const std::string number = std::to_string(i);
            skills.push_back({{"id", "skill-proposal:" + number},
                              {"name", "Skill " + number},
                              {"description", ""},
                              {"instructions", "Do it."},
                              {"source", "pack:office"},
                              {"agentId", agent},
                              {"status", "approved"}});
        }
        return {{"operationId", "00000000-0000-4000-8000-00000000000" + std::to_string(first)},
                {"agentId", agent},
                {"skills", skills}};
    }
    Json apply(const Json& request) { return skills::apply_role_pack(*test.lock(), request); }
    std::string error_of(const Json& request) {
        return failure_of([&] { apply(request); });
    }
    std::size_t learned() {
        return store::find_ids(*test.lock(), Table::settings, {.id_prefix = "skill-proposal:"}).size();
    }
    TestWorkspace test;
};

TEST_F(RolePacks, AreAppliedOnce) {
    const Json first = apply(pack(0, 3));
    EXPECT_EQ(first, (Json{{"added", 3}, {"agentName", "Ada"}}));
    EXPECT_EQ(apply(pack(0, 3)), first);
    EXPECT_EQ(error_of(pack(0, 2)), "This pack operation belongs to a different request");
    Json again = pack(0, 3);
    again["operationId"] = "{00000000000040008000000000000009}";
    EXPECT_EQ(apply(again)["added"], 0);
    EXPECT_EQ(learned(), 3);
}

TEST_F(RolePacks, AreAppliedCompletelyOrNotAtAll) {
    apply(pack(0, 6));
    Json more = pack(6, 3, "new");
    more["agent"] = {{"id", "new"}, {"name", "New"}};
    more["skills"][2]["instructions"] = " ";
    EXPECT_EQ(error_of(more), "Invalid pack skill instructions");
    EXPECT_EQ(store::load_record(*test.lock(), Table::agents, "new"), nullptr);
    more["skills"][2]["instructions"] = "Do it.";
    EXPECT_EQ(apply(more)["agentName"], "New");
    EXPECT_EQ(error_of(pack(9, 3)),
              "The agent has no room for the whole pack. Remove some skills in Settings and try again.");
    EXPECT_EQ(error_of({{"operationId", "abc"}}), "Invalid pack operation");
    EXPECT_EQ(learned(), 9);
}

// Agents are told of a limited number of skills, so further ones would have no effect even if approved.
TEST_F(RolePacks, ShareTheSkillLimitWithProposedSkills) {
    apply(pack(0, 7));
    Json proposals = pack(7, 2)["skills"];
    const auto decide = [&](std::size_t which, const char* status) {
        proposals[which]["status"] = status;
        return failure_of([&] {
            chat::save_checked_record(*test.lock(), {{"kind", "settings"}, {"value", proposals[which]}});
        });
    };
    EXPECT_EQ(decide(0, "approved"), "");
    EXPECT_EQ(decide(1, "pending"), "");
    EXPECT_EQ(decide(1, "approved"), "The agent has no room for another skill");
    proposals[1]["agentId"] = nullptr;
    EXPECT_EQ(decide(1, "approved"), "") << "an agent's limit doesn't apply to skills without an agent";
    proposals[1]["agentId"] = "ada";
    EXPECT_EQ(decide(1, "rejected"), "");
    EXPECT_EQ(decide(0, "approved"), "") << "the agent has already learned this skill";
    EXPECT_EQ(decide(0, "rejected"), "");
    EXPECT_EQ(decide(1, "approved"), "");
}

}  // namespace
