#include "providers/check_command.h"

#include <gtest/gtest.h>

#include "base/failure.h"

using providers::run_check;

TEST(CheckCommand, ReportsResultAndOutput) {
    std::stop_source stopped;
    stopped.request_stop();
    const auto refuse = [](const platform::Program&, const platform::Limits&) -> platform::Outcome {
        throw Failure{"No sandbox here"};
    };
    const struct {
        providers::Check check;
        Json result;
    } cases[] = {
        {{"true", "/"}, {{"ok", true}, {"code", 0}, {"output", ""}}},
        {{"echo out; echo err >&2; exit 1", "/"}, {{"ok", false}, {"code", 1}, {"output", "out\nerr\n"}}},
        {{"kill -SEGV $$", "/"}, {{"ok", false}, {"code", 139}, {"output", ""}}},
        {{"head -c 100000 /dev/zero | tr '\\0' x; printf é", "/"},
         {{"ok", true}, {"code", 0}, {"output", std::string(5999, 'x') + "é"}}},
        {{.command = "sleep 1000", .folder = "/", .timeout = std::chrono::seconds{0}},
         {{"ok", false}, {"code", nullptr}, {"output", "The check did not finish within 10 minutes."}}},
        {{.command = "sleep 1000", .folder = "/", .stop = stopped.get_token()},
         {{"ok", false}, {"code", nullptr}, {"output", "The check was stopped."}}},
        {{"true", "/no/such/folder"}, {{"ok", false}, {"output", "The check could not start."}}},
        {{.command = "true", .folder = "/", .run = refuse}, {{"ok", false}, {"output", "No sandbox here"}}},
    };
    for (const auto& [check, expected] : cases) {
        Json result = run_check(check);
        EXPECT_EQ(result["command"], check.command);
        EXPECT_EQ(result.contains("seconds"), expected.contains("code"));
        result.erase("command");
        result.erase("seconds");
        EXPECT_EQ(result, expected) << check.command;
    }
}
