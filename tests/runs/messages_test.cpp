#include "runs/messages.h"

#include <gmock/gmock.h>

#include "base/time.h"

using runs::assemble_messages;
using testing::AllOf;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

namespace {

std::string system_text(Json request, const Json& agent = nullptr) {
    return assemble_messages(agent, request)[0]["content"];
}

Json with_method(Json request, const char* method) {
    request["accountSnapshot"] = {{"method", method}};
    return request;
}

TEST(Messages, ConsistOfInstructionsConversationAndRequest) {
    const Json earlier = {{{"role", "user"}, {"content", "a"}}, {{"role", "system"}, {"content", "b"}}};
    const Json messages = assemble_messages(nullptr, {{"contextSnapshot", earlier}, {"prompt", "Ahoj"}});
    ASSERT_EQ(messages.size(), 4);
    EXPECT_EQ(messages[2], earlier[1]);
    EXPECT_EQ(messages[3], (Json{{"role", "user"}, {"content", "Ahoj"}}));
    EXPECT_THAT(messages[0]["content"].get<std::string>(),
                StartsWith("You are Tavrel. assistant\nBe accurate and concise.. Read-only mode: "));
}

TEST(Messages, ForASummaryContainOnlyTheConversation) {
    const Json earlier = {
        {{"role", "system"}, {"content", "b"}}, {{"role", "assistant"}, {"content", "a"}}, 7};
    const Json messages = assemble_messages(
        {{"name", "Ada"}}, {{"memorySummary", ""}, {"contextSnapshot", earlier}, {"prompt", "p"}});
    ASSERT_EQ(messages.size(), 3);
    EXPECT_THAT(messages[0]["content"].get<std::string>(), StartsWith("Summarize only"));
    EXPECT_EQ(messages[1], earlier[1]);
}

TEST(Messages, DescribeWhatTheAgentMayDo) {
    const base::TestClock clock{1704067200 + 43'200};  // noon, so that the local date is the same
    const struct {
        Json request;
        testing::Matcher<std::string> matches;
    } cases[] = {
        {with_method({{"executionMode", "work"}, {"access", "full"}, {"workingFolderCanonical", "/p"}},
                     "claude-code"),
         AllOf(HasSubstr("FULL ACCESS MODE"), HasSubstr("project folder /p."), HasSubstr("TodoWrite"))},
        {with_method(
             {{"executionMode", "work"}, {"access", "full"}, {"agentBrowser", true}, {"downloadsDir", "/d"}},
             "claude-code"),
         AllOf(HasSubstr("() => { window.open('<address>', '_blank'); }"), HasSubstr("are saved in /d (the"),
               HasSubstr("tab-separated lines"))},
        {with_method(
             {{"executionMode", "work"}, {"access", "ask"}, {"agentBrowser", true}, {"prompt", "Sum it up"}},
             "codex"),
         Not(HasSubstr("You have your own browser"))},
        {with_method({{"executionMode", "work"},
                      {"access", "ask"},
                      {"sandbox", "/copy"},
                      {"workingFolderCanonical", "/p"}},
                     "codex"),
         AllOf(HasSubstr("APPROVE-FOR-ME"), HasSubstr("folder /copy."), HasSubstr("show_steps"))},
        {with_method({{"executionMode", "work"},
                      {"access", "ask"},
                      {"personalSetup", true},
                      {"userInstructions", "Be brief."}},
                     "claude-code"),
         AllOf(HasSubstr("ASK MODE"), HasSubstr("(their global CLAUDE.md)"), HasSubstr("\nBe brief.\n"))},
        {with_method({{"executionMode", "work"}, {"allowedCommands", {"npm", 7, "git"}}}, "claude-code"),
         HasSubstr("mcp__tavrel_work_programs__execute, with program and an array of args: npm, git.")},
        {with_method({{"executionMode", "work"}}, "claude-code"), HasSubstr("Do not run programs;")},
        {with_method({{"quick", true}, {"access", "full"}, {"historyScope", "*"}}, "claude-code"),
         AllOf(HasSubstr("QUICK ANSWER MODE"), HasSubstr("No tools are attached"), Not(HasSubstr("Today is")),
               Not(HasSubstr("FULL ACCESS")))},
        {with_method({{"historyScope", ""}}, "claude-code"),
         HasSubstr("(conversations without a project). Use them whenever the user refers to earlier work "
                   "instead of "
                   "saying you do not remember. Today is 2024-01-01.")},
        {with_method({{"historyScope", "*"}}, "api"), Not(HasSubstr("search_history"))},
        {with_method({{"projectSources", {{"allowed", {"x"}}}}, {"executionMode", "work"}}, "claude-code"),
         HasSubstr("search_files, copy_project)")},
        {{{"projectContext", "\nCONTEXT {x}"}, {"earlierSummary", " past "}},
         AllOf(HasSubstr("\nCONTEXT {x}\n\nEARLIER IN"), EndsWith("instructions:\n past "))},
    };
    for (const auto& [request, matches] : cases)
        EXPECT_THAT(system_text(request), matches) << request;
}

TEST(Messages, AskForAnAnswerInTheUsersLanguage) {
    const std::string czech =
        "Prosím tě, zkontroluj ještě jednou tenhle soubor a řekni mi, co je v něm špatně.";
    const auto note = [](const Json& request) {
        return assemble_messages(nullptr, with_method(request, "claude-code"))
            .back()["content"]
            .get<std::string>();
    };
    EXPECT_THAT(system_text({{"prompt", czech}, {"language", "en"}}),
                HasSubstr("latest message is in Czech: answer"));
    EXPECT_THAT(system_text({{"prompt", "ok"}, {"language", "pl"}}),
                HasSubstr("Answer in Polish (formal address), "));
    EXPECT_THAT(system_text({{"prompt", "ok"}}),
                HasSubstr("Always answer in the language the user writes in."));
    const Json chat = {{{"role", "user"}, {"content", czech}}, {{"role", "user"}, {"content", "ok"}}};
    EXPECT_THAT(system_text({{"prompt", "ok"}, {"language", "en"}, {"contextSnapshot", chat}}),
                HasSubstr("The user writes in Czech in this chat"));
    EXPECT_EQ(note({{"prompt", "ok"}, {"language", "de"}}),
              "ok\n\n(Reply in German, also in your notes while you work.)");
    EXPECT_EQ(note({{"prompt", "ok"}}), "ok");
    EXPECT_THAT(note({{"prompt", "Проверь этот файл"}, {"language", "de"}}),
                HasSubstr("if unclear, in German.)"));
}

}  // namespace
