#include "platform/opener.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include "../store/failure_of.h"
#include "../wait_until.h"
#include "base/failure.h"
#include "base/files.h"

using namespace platform;

// A search path with stand-in programs that record their arguments.
class OpenerTest : public testing::Test {
  protected:
    OpenerTest() {
        std::filesystem::create_directories(folder_ / "bin");
        ::setenv("PATH", (folder_ / "bin").c_str(), 1);
        ::setenv("DISPLAY", ":77", 1);
    }
    ~OpenerTest() override {
        ::setenv("PATH", path_.c_str(), 1);
        std::filesystem::remove_all(folder_);
    }
    void install(const std::string& name, int status = 0) {
        base::write_file(folder_ / "bin" / name,
                         "#!/bin/sh\nprintf '%s|' " + name + " \"$@\" >> '" + (folder_ / "calls").string() +
                             "'\nexit " + std::to_string(status) + "\n",
                         0700);
    }
    std::string calls() {
        wait_until(
            [&] {
                return std::filesystem::exists(folder_ / "calls") &&
                       !std::filesystem::is_empty(folder_ / "calls");
            },
            "a call of the program");
        const auto all = base::read_file(folder_ / "calls", 10'000);
        std::filesystem::remove(folder_ / "calls");
        return all;
    }
    std::string path_ = ::getenv("PATH");
    std::filesystem::path folder_ = testing::TempDir() + "opener-" + std::to_string(::getpid());
};

TEST_F(OpenerTest, OpensTargets) {
    EXPECT_FALSE(open_with_desktop("https://example.org"));
    install("xdg-open");
    EXPECT_TRUE(open_with_desktop("https://example.org/?a=b&c='d'", "", std::chrono::minutes{1}));
    EXPECT_EQ(calls(), "xdg-open|https://example.org/?a=b&c='d'|");
    EXPECT_FALSE(open_with_desktop("--version"));
    install("xdg-open", 3);
    EXPECT_FALSE(open_with_desktop("https://example.org", "", std::chrono::minutes{1}));
}

TEST_F(OpenerTest, ShowsItemsWithoutOpeningThem) {
    const auto item = folder_ / "a, b.sh";
    EXPECT_FALSE(show_in_file_manager(item));
    base::write_file(item, "");
    install("xdg-open");
    EXPECT_TRUE(show_in_file_manager(item));
    EXPECT_EQ(calls(), "xdg-open|" + folder_.string() + "|");
    install("dbus-send");
    EXPECT_TRUE(show_in_file_manager(item));
    EXPECT_THAT(calls(),
                testing::HasSubstr("ShowItems|array:string:file://" + folder_.string() + "/a%2C%20b.sh|"));
    install("dbus-send", 1);
    EXPECT_TRUE(show_in_file_manager(item));
    EXPECT_THAT(calls(), testing::EndsWith("xdg-open|" + folder_.string() + "|"));
}

TEST_F(OpenerTest, OpensTheChosenTerminal) {
    const Program program{.arguments = {"sh", "-c", "echo 'a b'"}};
    EXPECT_EQ(failure_of([&] { open_in_terminal(program, "Cannot sign in"); }),
              "No terminal program is installed");
    install("xdg-terminal-exec");
    open_in_terminal(program).get();
    EXPECT_EQ(calls(), "xdg-terminal-exec|sh|-c|echo 'a b'|");
    install("ptyxis");
    open_in_terminal(program).get();
    EXPECT_EQ(calls(), "ptyxis|--standalone|--|sh|-c|echo 'a b'|");
    std::filesystem::remove(folder_ / "bin" / "ptyxis");
    install("xterm");
    EXPECT_EQ(open_in_terminal(program).get(), 0);
    EXPECT_EQ(calls(), "xterm|-e|sh|-c|echo 'a b'|");
    install("konsole");
    std::filesystem::create_symlink("xterm", folder_ / "bin" / "x-terminal-emulator");
    open_in_terminal(program).get();
    EXPECT_EQ(calls(), "xterm|-e|sh|-c|echo 'a b'|");
}
