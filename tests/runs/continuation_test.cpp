#include "runs/continuation.h"

#include <gmock/gmock.h>

#include "base/text.h"

using namespace runs;
using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

TEST(Continuations, AreLimitedToTenParts) {
    const struct {
        const char* prompt;
        const char* next;  // nullptr: none
    } cases[] = {
        {"Sort the mail", "[Continuation 1] "},
        {"[Continuation 1] x", "[Continuation 2] "},
        {"[Continuation +3] x", "[Continuation 4] "},
        {"[Continuation 9] x", "[Continuation 10] "},
        {"[Continuation 10] x", nullptr},
        {"[Continuation 4294967295] x", nullptr},
        {"[Continuation ] x", "[Continuation 1] "},
        {"[Continuation two] x", "[Continuation 1] "},
    };
    for (const auto& [prompt, next] : cases) {
        const auto built = continuation_prompt(prompt, "");
        if (next) {
            EXPECT_THAT(built.value_or(""), StartsWith(next)) << prompt;
        } else {
            EXPECT_FALSE(built) << prompt;
        }
    }
}

TEST(Continuations, ContainTheOriginalRequestAndTheLastReport) {
    const std::string first = *continuation_prompt("Sort the mail", "Half done.\n[[tavrel:continue]]\n\n");
    EXPECT_THAT(
        first,
        EndsWith("\n\nOriginal request:\nSort the mail\n\nWhat the previous run reported:\nHalf done."));
    const std::string second = *continuation_prompt(first, "Nearly done.");
    EXPECT_THAT(
        second,
        EndsWith("\n\nOriginal request:\nSort the mail\n\nWhat the previous run reported:\nNearly done."));

    std::string request, report;
    for (int i = 0; i < 9000; ++i)
        (request += "ž") += i % 2 ? "" : "x", report += "ř";
    const std::string cut = *continuation_prompt(request, report);
    EXPECT_THAT(cut, HasSubstr("\n" + std::string{base::first_characters(request, 8000)} + "\n\nWhat"));
    EXPECT_THAT(cut, EndsWith(":\n" + std::string{base::last_characters(report, 4000)}));
}

TEST(Continuations, DetectARepeatedProblem) {
    const std::string prompt = *continuation_prompt(
        "Sort the mail", "The page says \"access denied for this folder\" and \"try again\".");
    EXPECT_TRUE(repeats_problem(prompt, "Again: «Access denied for this folder»"));
    EXPECT_FALSE(repeats_problem(prompt, "Again: \"try again\""));
    EXPECT_FALSE(repeats_problem(prompt, "Now “the server is not answering”"));
    EXPECT_FALSE(repeats_problem("\"access denied for this folder\"", "\"access denied for this folder\""));

    const char* const part = "This was a part of “The barn and the sea”.";
    EXPECT_FALSE(repeats_problem(*continuation_prompt("Translate “The Barn and the Sea”", part), part));
}

// Otherwise an agent that needs a plugin and its browser would ask for them in turn forever.
TEST(Continuations, KeepEnabledPluginsAndTheBrowser) {
    const struct {
        Json task;
        std::vector<std::string> plugins;
        bool browser;
    } cases[] = {
        {{{"output", "[[tavrel:plugin pdf]]"}}, {"pdf"}, false},
        {{{"output", "[[tavrel:plugin pdf]]"}, {"needsBrowser", true}}, {"pdf"}, true},
        {{{"output", "[[tavrel:browser]]"}, {"pluginsForTask", true}, {"plugins", {"pdf@shop"}}},
         {"pdf@shop"},
         true},
        {{{"output", "[[tavrel:continue]]"}, {"pluginsForTask", true}, {"plugins", {"pdf@shop"}}},
         {"pdf@shop"},
         false},
        {{{"output", "[[tavrel:continue]]"}, {"pluginsForTask", true}, {"plugins", nullptr}}, {"*"}, false},
        {{{"output", "[[tavrel:continue]]"}, {"plugins", {"its own"}}}, {}, false},
    };
    for (const auto& [changes, plugins, browser] : cases) {
        Json task{
            {"status", "completed"}, {"executionMode", "work"}, {"access", "ask"}, {"agentBrowser", true}};
        task.update(changes);
        const auto next = next_request(task);
        ASSERT_TRUE(next) << changes;
        EXPECT_EQ(next->plugins, plugins) << changes;
        EXPECT_EQ(next->needs_browser, browser) << changes;
    }
}
