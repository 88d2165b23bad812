#include "runs/request_text.h"

#include <gtest/gtest.h>

namespace {

using runs::Continuation;

std::string language_of(const Json& task) {
    return std::string{runs::detect_language(task).value_or("")};
}

TEST(RequestText, ExtractsTheUsersOriginalRequest) {
    const std::string continuation =
        "[Continuation 2] Continue.\n\nOriginal request:\nBuild it\n\nWhat the previous run reported:\nHalf "
        "done";
    const struct {
        Json task;
        const char* request;
    } cases[] = {
        {{{"chatPrompt", " As typed "}, {"prompt", continuation}}, " As typed "},
        {{{"chatPrompt", "  "}, {"prompt", continuation}}, "Build it"},
        {{{"prompt", "[Continuation 2] without its request"}}, "[Continuation 2] without its request"},
        {{{"prompt", "Explain 'Original request:'"}}, "Explain 'Original request:'"},
        {{{"prompt", 7}}, ""},
    };
    for (const auto& [task, request] : cases)
        EXPECT_EQ(runs::original_request(task), request);
    EXPECT_EQ(runs::language_text({{"languageText", ""}, {"prompt", "x"}}), "");
}

TEST(RequestText, DetectsTheLanguage) {
    const struct {
        Json task;
        const char* language;
    } cases[] = {
        {{{"prompt", "napiš mi prosím krátký text o jaru"}}, "Czech"},
        {{{"prompt", "Schreibe bitte eine kurze Notiz für das Team"}}, "German"},
        {{{"prompt", "napiš mi prosím text"}}, ""},  // too short to tell
        {{{"prompt", "Translate this for me please: „napiš mi prosím krátký text o jaru“ and save it"}},
         "English"},
        // The language of the interface applies unless the text is clearly in another one.
        {{{"language", "en"}, {"prompt", "Schreibe bitte eine kurze Notiz für das Team"}}, "German"},
        {{{"language", "de"}, {"prompt", "Please write and save der Text"}}, "English"},
        {{{"language", "de"}, {"prompt", "Please write the Text der Notiz die da ist"}}, ""},
        {{{"languageText", "Écris une note pour le site"}, {"prompt", "Write a note for the site"}},
         "French"},
    };
    for (const auto& [task, language] : cases)
        EXPECT_EQ(language_of(task), language) << task;
    EXPECT_EQ(runs::interface_language_name({{"language", "pl"}}), "Polish");
    EXPECT_FALSE(runs::interface_language_name({{"language", "PL"}}));
}

TEST(RequestText, ParsesRequestedContinuations) {
    const auto ask = [](Json changes) {
        Json task{
            {"status", "completed"}, {"executionMode", "work"}, {"access", "ask"}, {"agentBrowser", true}};
        task.update(changes);
        const auto found = runs::read_continuation(task);
        if (!found) return std::string{"nothing"};
        static const char* const names[] = {"tools", "next part", "browser", "plugin"};
        return std::string{names[found->kind]} + (found->name.empty() ? "" : " " + found->name);
    };
    const struct {
        Json task;
        const char* requested;
    } cases[] = {
        {{{"output", "Half.\n[[tavrel:continue]]\n\n"}}, "next part"},
        {{{"output", "[[tavrel:continue]]\na\nb\nc"}}, "nothing"},
        {{{"output", "[[tavrel:continue]]"}, {"status", "failed"}}, "nothing"},
        {{{"output", "[[tavrel:continue]]"}, {"reviewOf", "t"}}, "nothing"},
        {{{"output", "<function_calls>\na\nb\nc\nd"}, {"quick", true}}, "tools"},
        {{{"output", "<function_calls>"}}, "nothing"},
        {{{"output", "[[tavrel:browser]]"}}, "browser"},
        {{{"output", "[[tavrel:browser]] [[tavrel:plugin pdf ]]"}, {"needsBrowser", true}}, "plugin pdf"},
        {{{"output", "[[tavrel:plugin  ]]"}}, "nothing"},
        {{{"output", "[[tavrel:plugin pdf]]"}, {"access", "folder"}}, "nothing"},
        {{{"output", "[[tavrel:plugin pdf]]"}, {"personalSetup", true}}, "nothing"},
    };
    for (const auto& [task, requested] : cases)
        EXPECT_EQ(ask(task), requested) << task;
}

TEST(RequestText, RemovesMarkers) {
    const struct {
        const char* answer;
        const char* shown;
    } cases[] = {
        {"Done.\r\n[[tavrel:continue]]\n", "Done."},
        {"Going on. [[tavrel:continue]]", "Going on."},
        {"See [[tavrel:x]](y)", "See [[tavrel:x]](y)"},
        {"a :codex-file-citation{f=1} b:codex-file-citation{g}", "a b"},
        {":codex-file-citation{f}", ""},
        {":codex-file-citation{f} says so, and :codex-file-citation{g}", "says so, and"},
        {"open :codex-file-citation{f", "open :codex-file-citation{f"},
        {"a\n  ```tavrel-posts\n[1]\n  ```\nb", "a\nb"},
        {"a\n```tavrel-posts [1]```\nb", "a\nb"},
        {"a\n```json\n{}\n```", "a\n```json\n{}\n```"},
    };
    for (const auto& [answer, shown] : cases)
        EXPECT_EQ(runs::remove_markers(answer), shown);
}

TEST(RequestText, DetectsWhetherTheBrowserIsNeeded) {
    EXPECT_TRUE(runs::needs_browser({{"prompt", "PŘIHLAS se tam"}}));
    EXPECT_TRUE(runs::needs_browser({{"continued", true}}));
    EXPECT_FALSE(runs::needs_browser({{"prompt", "Sum this up"}, {"needsBrowser", "yes"}}));
}

}  // namespace
