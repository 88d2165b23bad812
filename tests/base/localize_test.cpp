#include "base/localize.h"

#include <gtest/gtest.h>

namespace base {
namespace {

TEST(Localize, ChoosesTheLanguageAndFillsThePlaceholders) {
    EXPECT_EQ(localize_text("de", "done", {"Lena"}), "Lena hat die Aufgabe erledigt");
    EXPECT_EQ(localize_text("de-DE", "done", {"Lena"}), "Lena finished the task");
    EXPECT_EQ(localize_text("cs", "plan-ended", {"Úklid"}), "„Úklid“ skončil");
    EXPECT_EQ(localize_text("en", "ask-limit", {"Ada", "3"}),
              "The message for agent Ada was not passed on: one run may address at most 3 agents.");
    EXPECT_EQ(localize_text("pl", "agent-no-answer", {"Ada"}), "Agent Ada nie odpowiedział: {1}");
    EXPECT_EQ(localize_text("cs", "{0} of nothing", {"1"}), "1 of nothing");
}

}  // namespace
}  // namespace base
