#include "providers/sign_in_output.h"

#include <gtest/gtest.h>

namespace {

using namespace providers;

TEST(SignInOutput, OmitsTerminalEscapesAndAnIncompleteWord) {
    EXPECT_EQ(readable_output("\x1b[1;32mVisit\x1b[0m https://x/auth", true), "Visit \n");
    EXPECT_EQ(readable_output("Visit \x1b=https://x/auth\x1b[", false), "Visit =https://x/auth\n");
    EXPECT_EQ(readable_output("https://x/auth", true), "\n");
}

TEST(SignInOutput, ContainsASignInPageOnlyOfKnownServices) {
    const std::pair<const char*, const char*> cases[] = {
        {"(see https://claude.ai/oauth/authorize?code=true&x=%20y).",
         "https://claude.ai/oauth/authorize?code=true&x=%20y"},
        {"first https://example.com/ then\nhttps://auth.openai.com/codex/device",
         "https://auth.openai.com/codex/device"},
        {"https://PLATFORM.claude.com/a/oauth/authorize", "https://platform.claude.com/a/oauth/authorize"},
        {"http://claude.ai/oauth/authorize", ""},
        {"https://me@claude.ai/oauth/authorize", ""},
        {"https://claude.ai.example.com/oauth/authorize", ""},
        {"https://notclaude.ai/oauth/authorize", ""},
        {"https://chatgpt.com/device/next", ""},
        {"https://claude.ai/pricing?next=/oauth/authorize", ""},
    };
    for (const auto& [text, page] : cases)
        EXPECT_EQ(find_sign_in_page(text).value_or(""), page) << text;
}

TEST(SignInOutput, ContainsADeviceCodeOnASeparateLine) {
    const std::pair<const char*, const char*> cases[] = {
        {"Enter this:\r\n  ABCD-1234\r\n", "ABCD-1234"},
        {"ABCDE-XYZ12", "ABCDE-XYZ12"},
        {"abcd-1234", ""},
        {"ABC-1234", ""},
        {"ABCD-12-34", ""},
        {"code ABCD-1234", ""},
    };
    for (const auto& [text, code] : cases)
        EXPECT_EQ(find_device_code(text).value_or(""), code) << text;
}

TEST(SignInOutput, ContainsTheReasonOfAFailure) {
    const std::pair<const char*, const char*> cases[] = {
        {"", "The sign-in did not finish."},
        {"See https://claude.ai/error\n", "The sign-in did not finish."},
        {"Opening\nError: no network\nBye\n", "Error: no network"},
        {"Opening\nBye\n\n", "Bye"},
        {"Paste error code here > Login failed: 400", "Login failed: 400"},
        {"Paste code here > Couldn't log in", "Couldn't log in"},
        {"Error: 3 > 2", "Error: 3 > 2"},
        {"Opening\nError: no way to (https://auth.openai.com/x)\nBye", "Error: no way to"},
    };
    for (const auto& [text, reason] : cases)
        EXPECT_EQ(sign_in_failure(text), reason) << text;
}

}  // namespace
