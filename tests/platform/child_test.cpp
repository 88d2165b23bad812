#include "platform/child.h"

#include <csignal>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

#include "base/failure.h"
#include "base/files.h"
#include "platform/file_lock.h"
#include "platform/line_reader.h"
#include "platform/orphans.h"
#include "platform/output_tail.h"

using namespace platform;
using namespace std::chrono_literals;

namespace {

Program shell(const std::string& script) {
    return {.arguments = {"sh", "-c", script}};
}

// Returns the next line of a script's output as soon as it is printed.
std::string next_line(LineReader& reader) {
    std::string_view line;
    EXPECT_EQ(reader.next(line, 60s), LineReader::line);
    return std::string{line};
}

bool is_gone(int process) {
    return ::kill(process, 0) != 0;
}

// Waits up to a minute for a process that another process has to end. Returns whether it has ended.
bool ends_within_a_minute(int process) {
    for (int i = 0; i < 6000 && !is_gone(process); ++i)
        std::this_thread::sleep_for(10ms);
    return is_gone(process);
}

// Starts two descendants in sessions of their own, which print their process ids and ignore SIGTERM.
const std::string start_descendants =
    "trap '' TERM; setsid sh -c 'echo $$; setsid sh -c \"echo \\$\\$; exec sleep 1000\" & wait' & ";

}  // namespace

TEST(Child, ReturnsOutputAndExitCode) {
    const struct {
        const char* script;
        int status;
    } cases[] = {
        {"exit 0", 0}, {"exit 7", 7}, {"kill -TERM $$", 128 + SIGTERM}, {"kill -KILL $$", 128 + SIGKILL}};
    for (const auto& [script, status] : cases)
        EXPECT_EQ(run_program(shell(script)).status, status) << script;

    const auto outcome = run_program(shell("read a; echo \"$a $WORD\"; pwd; echo trouble >&2"), "hello\n");
    EXPECT_EQ(outcome.output, "hello \n" + std::filesystem::current_path().string() + "\n");
    EXPECT_EQ(outcome.errors, "trouble\n");

    Program elsewhere = shell("echo \"$WORD\"; pwd; echo ${HOME:-none}");
    elsewhere.folder = "/";
    elsewhere.environment = Environment{{"WORD", "a=b"}};
    EXPECT_EQ(run_program(elsewhere).output, "a=b\n/\nnone\n");
}

TEST(Child, ReportsWhyItCouldNotStart) {
    const auto reason = [](Program program) -> std::string {
        try {
            Child child{program};
        } catch (const Failure& failure) {
            return failure.what();
        }
        return "started";
    };
    EXPECT_EQ(reason({.arguments = {"no-such-program-anywhere"}}), "No such file or directory");
    EXPECT_EQ(reason({.arguments = {"/no/such/program"}}), "No such file or directory");
    EXPECT_EQ(reason({.arguments = {"/etc/passwd"}}), "Permission denied");
    EXPECT_EQ(reason({.arguments = {"/bin/true"}, .folder = "/no/such/folder"}), "No such file or directory");
    EXPECT_EQ(reason({.arguments = {}}), "No such file or directory");
}

TEST(Child, EndsWithAllItsDescendants) {
    const struct {
        const char* name;
        const char* rest;
        void (*end)(Child&);
    } cases[] = {
        {"program ends by itself", "read line; exit 3",
         [](Child& child) { EXPECT_TRUE(child.write("go\n")); }},
        {"stopped", "wait", [](Child& child) { child.stop(10ms); }},
        {"object goes", "wait", [](Child& child) { Child{std::move(child)}; }},
    };
    for (const auto& [name, rest, end] : cases) {
        SCOPED_TRACE(name);
        std::optional<Child> child{shell(start_descendants + rest)};
        LineReader reader{::dup(child->output()), 100};
        const int one = std::stoi(next_line(reader));
        const int other = std::stoi(next_line(reader));
        end(*child);
        std::string_view line;
        EXPECT_EQ(reader.next(line, 60s), LineReader::end);
        EXPECT_TRUE(ends_within_a_minute(one) && ends_within_a_minute(other));
    }
}

TEST(Child, IsKilledWhenTheAppDies) {
    int ends[2];
    ASSERT_EQ(::pipe2(ends, O_CLOEXEC), 0);
    const pid_t app = ::fork();
    if (app == 0) {
        ::dup2(ends[1], 1);
        Child child{shell(start_descendants + "wait")};
        char bytes[100];
        for (;;) {
            const ssize_t count = ::read(child.output(), bytes, sizeof bytes);
            if (count <= 0 || ::write(1, bytes, static_cast<std::size_t>(count)) != count) ::_exit(1);
        }
    }
    LineReader reader{ends[0], 100};
    const int one = std::stoi(next_line(reader));
    const int other = std::stoi(next_line(reader));
    EXPECT_FALSE(is_gone(one) || is_gone(other));
    ::kill(app, SIGKILL);
    ::waitpid(app, nullptr, 0);
    EXPECT_TRUE(ends_within_a_minute(one) && ends_within_a_minute(other));
}

TEST(Child, KeepsTheLockOfADeadAppUntilAllDescendantsHaveEnded) {
    const auto file = std::filesystem::temp_directory_path() / ("tavrel-lock-" + std::to_string(::getpid()));
    int ends[2];
    ASSERT_EQ(::pipe2(ends, O_CLOEXEC), 0);
    const pid_t app = ::fork();
    if (app == 0) {
        const auto lock = FileLock::try_acquire(file);
        share_with_keepers(lock->descriptor());
        Program program = shell("exec >&7; " + start_descendants + "wait");
        program.descriptors = {{7, ends[1]}};  // leaves unused numbers below it
        const Child child{program};
        ::pause();
    }
    LineReader reader{ends[0], 100};
    const int one = std::stoi(next_line(reader));
    const int other = std::stoi(next_line(reader));
    ::kill(app, SIGKILL);
    ::waitpid(app, nullptr, 0);
    FileLock::acquire(file);
    EXPECT_TRUE(is_gone(one) && is_gone(other));
    std::filesystem::remove(file);
}

TEST(Child, IsKilledWhenOnlyItsKeeperDies) {
    Child child{shell(start_descendants + "wait")};
    LineReader reader{::dup(child.output()), 100};
    const int one = std::stoi(next_line(reader));
    const int other = std::stoi(next_line(reader));
    const std::string status = base::read_file("/proc/" + std::to_string(child.id()) + "/status", 1 << 16);
    ::kill(std::stoi(status.substr(status.find("PPid:") + 5)), SIGKILL);
    EXPECT_EQ(child.wait_for(60s), 128 + SIGKILL);
    EXPECT_TRUE(ends_within_a_minute(one) && ends_within_a_minute(other));
}

TEST(Child, IsStoppedWithSigtermFirst) {
    Child child{shell("trap 'echo bye; exit 5' TERM; echo ready; while :; do sleep 0.01; done")};
    LineReader reader{child.output(), 100};
    EXPECT_EQ(next_line(reader), "ready");
    EXPECT_FALSE(child.wait_for(1ms));
    child.stop(60s);
    EXPECT_EQ(next_line(reader), "bye");
    EXPECT_EQ(child.wait(), 5);
    EXPECT_FALSE(child.write("anybody there?"));
}

TEST(Child, MayExitWithinItsGracePeriod) {
    Program program = shell("echo begins; sleep 0.3; echo saved");
    program.grace_period = 60s;
    Child child{program};
    LineReader reader{child.output(), 100};
    next_line(reader);
    child.stop();
    EXPECT_EQ(next_line(reader), "saved");
    EXPECT_EQ(child.wait(), 0);

    program = shell("echo begins; exec sleep 1000");
    program.grace_period = 20ms;
    Child endless{program};
    endless.stop(60s);
    EXPECT_EQ(endless.wait(), 128 + SIGTERM);
}

TEST(Child, InheritsOnlyTheListedDescriptors) {
    const int leaked = ::open("/dev/zero", O_RDONLY);
    const int null = ::open("/dev/null", O_RDONLY | O_CLOEXEC);
    const int random = ::open("/dev/random", O_RDONLY | O_CLOEXEC);
    ASSERT_LT(null, random);
    Program program = shell("ls -l /proc/$$/fd | grep -o '[0-9]* -> /dev/.*' | sort -n");
    program.descriptors = {
        {null, random}, {random, null}, {200, null}};  // swapped: neither may overwrite the other
    const std::string expected = std::to_string(null) + " -> /dev/random\n" + std::to_string(random) +
                                 " -> /dev/null\n200 -> /dev/null\n";
    EXPECT_EQ(run_program(program).output, expected);
    for (const int mine : {leaked, null, random})
        ::close(mine);
}

TEST(Child, HasDefaultSignalHandlers) {
    EXPECT_EQ(run_program(shell("grep ^SigBlk /proc/self/status")).output, "SigBlk:\t0000000000000000\n");
    EXPECT_EQ(run_program(shell("kill -PIPE $$")).status, 128 + SIGPIPE);
}

TEST(RunProgram, TransfersMoreThanPipesCanBuffer) {
    const std::string much(3'000'000, 'x');
    const auto outcome = run_program(shell("tee /dev/stderr"), much, {.output = much.size()});
    EXPECT_EQ(outcome.end_reason, Outcome::exited);
    EXPECT_EQ(outcome.output.size(), much.size());
    EXPECT_EQ(outcome.errors.size(), 64u * 1024);
}

TEST(RunProgram, StopsProgramsAtTheirLimits) {
    std::stop_source stop;
    stop.request_stop();
    const struct {
        const char* script;
        Limits limits;
        Outcome::EndReason ending;
    } cases[] = {
        {"trap '' TERM; while :; do sleep 1; done", {.timeout = 50ms}, Outcome::timed_out},
        {"exec >&- 2>&-; sleep 1000", {.timeout = 50ms}, Outcome::timed_out},
        {"yes", {.output = 100}, Outcome::output_too_long},
        {"sleep 1000", {.stop = stop.get_token()}, Outcome::stopped},
        {"sleep 1000 & echo done", {}, Outcome::exited},
        {"exit 0", {}, Outcome::exited},
    };
    for (const auto& [script, limits, ending] : cases) {
        const auto outcome = run_program(shell(script), "input that nobody reads", limits);
        EXPECT_EQ(outcome.end_reason, ending) << script;
        EXPECT_LE(outcome.output.size(), limits.output);
    }
}

TEST(RunProgram, WorksOnManyThreads) {
    const auto open_descriptors = [] {
        return std::distance(std::filesystem::directory_iterator{"/proc/self/fd"}, {});
    };
    run_program(shell("true"));
    const auto before = open_descriptors();
    std::atomic<int> right = 0;
    {
        std::vector<std::jthread> threads;
        for (int i = 0; i < 50; ++i) {
            threads.emplace_back([i, &right] {
                const std::string text = std::to_string(i);
                const auto outcome = run_program(shell("cat; sleep 1000 & exit " + text), text);
                if (outcome.output == text && outcome.status == i) ++right;
            });
        }
    }
    EXPECT_EQ(right, 50);
    EXPECT_EQ(open_descriptors(), before);
}

TEST(StartDetached, ReturnsTheExitCode) {
    EXPECT_EQ(start_detached(shell("exit 4")).get(), 4);
    EXPECT_THROW(start_detached({.arguments = {"/no/such/program"}}), Failure);
}

TEST(OutputTail, KeepsTheEnd) {
    Child child{shell("echo ready >&2; read line; head -c 100000 /dev/zero >&2; printf end >&2")};
    OutputTail tail{child.errors(), 8192};
    while (tail.text() != "ready\n")
        std::this_thread::sleep_for(1ms);
    child.write("go\n");
    const std::string kept = tail.wait();
    EXPECT_EQ(kept.size(), 8192);
    EXPECT_TRUE(kept.ends_with(std::string_view{"\0\0end", 5}));

    Child silent{shell("sleep 1000")};
    EXPECT_EQ(OutputTail(silent.errors(), 8192).text(), "");  // ends without waiting for the program
}
