#include "platform/login_shell.h"

#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <thread>
#include <unistd.h>

#include "base/files.h"
#include "base/ids.h"

using namespace std::chrono_literals;

namespace {

// Plays a login shell that runs `start_up` before the given command. Returns the environment read from it.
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

TEST(LoginShell, LeavesTheSshAgentThatStillAnswers) {
    const std::string own = testing::TempDir() + "own-agent";
    const std::string living = testing::TempDir() + base::new_uuid();
    sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
    living.copy(address.sun_path, sizeof address.sun_path - 1);
    const base::Descriptor agent{::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0)};
    ASSERT_EQ(::bind(agent.get(), reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
    ASSERT_EQ(::listen(agent.get(), 1), 0);

    ::setenv("SSH_AUTH_SOCK", own.c_str(), 1);
    ::unsetenv("SSH_AGENT_PID");
    const auto ended = ask("export SSH_AUTH_SOCK=/tmp/ended SSH_AGENT_PID=7");
    EXPECT_EQ(ended->at("SSH_AUTH_SOCK"), own);
    EXPECT_FALSE(ended->contains("SSH_AGENT_PID"));
    EXPECT_EQ(ask("export SSH_AUTH_SOCK=" + living)->at("SSH_AUTH_SOCK"), living);
    ::unsetenv("SSH_AUTH_SOCK");
    EXPECT_FALSE(ask("export SSH_AUTH_SOCK=/tmp/ended")->contains("SSH_AUTH_SOCK"));
    std::filesystem::remove(living);
}

TEST(LoginShell, CountsLateWhenItIsSlow) {
    for (const int standard : {0, 1, 2})
        if (::isatty(standard)) GTEST_SKIP() << "this terminal has told it already";
    const auto shell = std::filesystem::path{testing::TempDir()} / "slow-shell";
    const auto start = [&](const std::string& start_up) {
        base::write_file(
            shell,
            std::string{"#!/bin/sh\n"} + start_up + "\nwhile [ \"$1\" != -c ]; do shift; done; eval \"$2\"\n",
            0700);
        ::setenv("SHELL", shell.c_str(), 1);
        platform::ask_login_shell(10ms);
    };
    const std::string awaited = testing::TempDir() + base::new_uuid();
    start("while [ ! -e " + awaited + " ]; do sleep 0.01; done; export LATE=yes");
    EXPECT_FALSE(platform::persons_environment().contains("LATE"));
    EXPECT_FALSE(platform::silent_shell()) << "it may still tell";
    base::write_file(awaited, "");
    while (!platform::persons_variable("LATE"))
        std::this_thread::sleep_for(10ms);
    EXPECT_TRUE(platform::persons_environment().contains("LATE"));

    start("exec true");
    while (!platform::silent_shell())
        std::this_thread::sleep_for(10ms);
    EXPECT_EQ(platform::silent_shell(), "slow-shell");
    std::filesystem::remove(shell);
    std::filesystem::remove(awaited);
}

TEST(LoginShell, IsNotWaitedForWhenItAsksOrFails) {
    EXPECT_FALSE(ask("sleep 1000", 100ms));
    EXPECT_FALSE(ask("exit 1"));
    EXPECT_FALSE(platform::environment_of_shell("/no/such/shell"));
}

}  // namespace
