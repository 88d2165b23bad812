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
std::optional<platform::Environment> read_environment(const std::string& start_up,
                                                      std::chrono::milliseconds time = 60s) {
    const auto shell = std::filesystem::path{testing::TempDir()} / ("shell-" + base::new_uuid());
    base::write_file(
        shell, "#!/bin/sh\n" + start_up + "\nwhile [ \"$1\" != -c ]; do shift; done; eval \"$2\"\n", 0700);
    const auto environment = platform::environment_of_shell(shell, time);
    std::filesystem::remove(shell);
    return environment;
}

TEST(LoginShell, ProvidesTheEnvironmentOfATerminal) {
    const auto environment = read_environment(
        "echo Welcome; export PATH=/opt/node/bin:$PATH https_proxy=http://proxy:3128 'TWO=a\nb=c'");
    ASSERT_TRUE(environment);
    EXPECT_TRUE(environment->at("PATH").starts_with("/opt/node/bin:"));
    EXPECT_EQ(environment->at("https_proxy"), "http://proxy:3128");
    EXPECT_EQ(environment->at("TWO"), "a\nb=c");
    EXPECT_FALSE(environment->contains("TERM")) << "agents have no terminal";
}

TEST(LoginShell, ProvidesOnlyARunningSshAgent) {
    const std::string own = testing::TempDir() + "own-agent";
    const std::string running_agent = testing::TempDir() + base::new_uuid();
    sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
    running_agent.copy(address.sun_path, sizeof address.sun_path - 1);
    const base::Descriptor agent{::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0)};
    ASSERT_EQ(::bind(agent.get(), reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
    ASSERT_EQ(::listen(agent.get(), 1), 0);

    ::setenv("SSH_AUTH_SOCK", own.c_str(), 1);
    ::unsetenv("SSH_AGENT_PID");
    const auto ended = read_environment("export SSH_AUTH_SOCK=/tmp/ended SSH_AGENT_PID=7");
    EXPECT_EQ(ended->at("SSH_AUTH_SOCK"), own);
    EXPECT_FALSE(ended->contains("SSH_AGENT_PID"));
    EXPECT_EQ(read_environment("export SSH_AUTH_SOCK=" + running_agent)->at("SSH_AUTH_SOCK"), running_agent);
    ::unsetenv("SSH_AUTH_SOCK");
    EXPECT_FALSE(read_environment("export SSH_AUTH_SOCK=/tmp/ended")->contains("SSH_AUTH_SOCK"));
    std::filesystem::remove(running_agent);
}

TEST(LoginShell, IsUsedLaterIfItIsSlow) {
    for (const int standard : {0, 1, 2})
        if (::isatty(standard)) GTEST_SKIP() << "in a terminal, the login shell is not queried";
    const auto shell = std::filesystem::path{testing::TempDir()} / "slow-shell";
    const auto start = [&](const std::string& start_up) {
        base::write_file(
            shell,
            std::string{"#!/bin/sh\n"} + start_up + "\nwhile [ \"$1\" != -c ]; do shift; done; eval \"$2\"\n",
            0700);
        ::setenv("SHELL", shell.c_str(), 1);
        platform::query_login_shell(10ms);
    };
    const std::string awaited = testing::TempDir() + base::new_uuid();
    start("while [ ! -e " + awaited + " ]; do sleep 0.01; done; export LATE=yes");
    EXPECT_FALSE(platform::user_environment().contains("LATE"));
    EXPECT_FALSE(platform::failed_shell()) << "the shell may still answer";
    base::write_file(awaited, "");
    while (!platform::user_environment_variable("LATE"))
        std::this_thread::sleep_for(10ms);
    EXPECT_TRUE(platform::user_environment().contains("LATE"));

    start("exec true");
    while (!platform::failed_shell())
        std::this_thread::sleep_for(10ms);
    EXPECT_EQ(platform::failed_shell(), "slow-shell");
    std::filesystem::remove(shell);
    std::filesystem::remove(awaited);
}

TEST(LoginShell, ProvidesNothingAfterATimeoutOrFailure) {
    EXPECT_FALSE(read_environment("sleep 1000", 100ms));
    EXPECT_FALSE(read_environment("exit 1"));
    EXPECT_FALSE(platform::environment_of_shell("/no/such/shell"));
}

}  // namespace
