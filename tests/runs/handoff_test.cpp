#include "runs/handoff.h"

#include <gtest/gtest.h>

namespace {

TEST(Handoff, ListsFinishedAndRemainingWork) {
    const Json task{
        {"plan", {{{"text", "Read"}, {"status", "completed"}}, {{"text", "Write"}}}},
        {"activity",
         {{{"kind", "tool"}, {"text", "of the account before"}},
          {{"kind", "switch"}},
          {{"kind", "say"}, {"text", "Hello"}},
          {{"kind", "tool"}, {"text", "opened\n  a.txt"}},
          {{"kind", "retry"}, {"text", "The service answered 529; trying again (1 of 10)"}}}},
        {"partialOutput", "  Now the rest "},
    };
    const std::string text = runs::handoff_text(task, {{"M", "a.txt"}});
    EXPECT_NE(text.find("hit its usage limit"), std::string::npos);
    EXPECT_EQ(text.substr(text.find("\n\n")),
              "\n\nAlready done:\n- Read\n\nStill to do:\n- Write\n\nFiles it already changed:\n- M a.txt"
              "\n\nIts last steps:\n- opened a.txt\n\nIts last words:\nNow the rest");
}

TEST(Handoff, ShortensLongLists) {
    Json activity = Json::array();
    for (int i = 0; i < 20; ++i)
        activity.push_back({{"text", std::to_string(i)}});
    const std::string text =
        runs::handoff_text({{"activity", activity}, {"partialOutput", " \n"}}, {45, {"A", "new"}});
    EXPECT_NE(text.find("- A new\n- and 5 more\n\nIts last steps:\n- 8\n"), std::string::npos);
    EXPECT_TRUE(text.ends_with("\n- 19"));
}

TEST(Handoff, OmitsChangesThatCannotBeRead) {
    EXPECT_TRUE(
        runs::changed_files("/nowhere", {{"checkpoint", "x"}, {"workingFolderCanonical", "/no"}}).empty());
}

}  // namespace
