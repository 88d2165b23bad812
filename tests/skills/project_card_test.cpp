#include "memory/project_card.h"

#include <gmock/gmock.h>

#include "store/failure_of.h"
#include "store/records.h"
#include "store/test_workspace.h"

namespace {

using store::Table;

struct ProjectCards : testing::Test {
    void propose(const char* text, bool replace = false) {
        store::save_record(*test.lock(), Table::settings,
                           {{"id", "project-card-proposal:1"},
                            {"kind", "project-card-proposal"},
                            {"projectId", "p"},
                            {"section", "now"},
                            {"text", text},
                            {"replace", replace}});
    }
    Json accept(const Json& text = nullptr) {
        return memory::accept_card_proposal(*test.lock(), "project-card-proposal:1", text)["now"];
    }
    TestWorkspace test;
};

TEST_F(ProjectCards, AddAcceptedProposals) {
    memory::save_project_card(*test.lock(), "p", {{"now", "  A "}, {"about", 7}});
    propose("B");
    EXPECT_EQ(memory::project_card_with_proposals(*test.lock(), "q")["proposals"].size(), 0);
    EXPECT_EQ(memory::project_card_with_proposals(*test.lock(), "p")["proposals"].size(), 1);
    EXPECT_EQ(failure_of([&] { accept("  "); }), "Write the text for the project card");
    EXPECT_EQ(accept(), "A\nB");
    EXPECT_EQ(failure_of([&] { accept(); }), "This proposal is no longer there");
    propose("C", true);
    EXPECT_EQ(accept("D"), "D");
}

TEST_F(ProjectCards, HaveALengthLimit) {
    const auto save = [&](std::size_t length) {
        memory::save_project_card(*test.lock(), "p", {{"about", "x"}, {"now", std::string(length, 'n')}});
    };
    save(3999);
    EXPECT_EQ(failure_of([&] { save(4001); }), "A part of the project card can have at most 4000 characters");
    propose("more");
    EXPECT_EQ(failure_of([&] { accept(); }),
              "This part of the project card is full (4000 characters). Shorten it first, then accept again");
    EXPECT_EQ(memory::project_card_with_proposals(*test.lock(), "p")["proposals"].size(), 1);
}

}  // namespace
