#include "platform/login_shell.h"

#include <gtest/gtest.h>

#include "base/files.h"
#include "base/ids.h"

using namespace std::chrono_literals;

namespace {

// What it does before the command that it was given.
std::optional<platform::Environment> ask(const std::string& start_up, std::chrono::milliseconds time = 60s) {
    const auto shell = std::filesystem::path{testing::TempDir()} / ("shell-" + base::new_uuid());
    base::write_file(
        shell, "#!/bin/sh\n" + start_up + "\nwhile [ \"$1\" != -c ]; do shift; done; eval \"$2\"\n", 0700);
    const auto told = platform::environment_of_shell(shell, time);
    std::filesystem::remove(shell);
    return told;
}

TEST(LoginShell, TellsWhatProgramsGetInATerminal) {
    const auto told =
        ask("echo Welcome; export PATH=/opt/node/bin:$PATH https_proxy=http://proxy:3128 'TWO=a\nb=c'");
    ASSERT_TRUE(told);
    EXPECT_TRUE(told->at("PATH").starts_with("/opt/node/bin:"));
    EXPECT_EQ(told->at("https_proxy"), "http://proxy:3128");
    EXPECT_EQ(told->at("TWO"), "a\nb=c");
    EXPECT_FALSE(told->contains("TERM")) << "agents have no terminal";
}

TEST(LoginShell, IsNotWaitedForWhenItAsksOrFails) {
    EXPECT_FALSE(ask("sleep 1000", 100ms));
    EXPECT_FALSE(ask("exit 1"));
    EXPECT_FALSE(platform::environment_of_shell("/no/such/shell"));
}

}  // namespace
