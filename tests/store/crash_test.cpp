#include <csignal>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include "base/failure.h"
#include "store/records.h"
#include "test_workspace.h"

using namespace store;

namespace {

// A process of its own that runs `work` and ends with whether it went well.
pid_t start(const std::function<void()>& work) {
    const pid_t child = ::fork();
    if (child != 0) return child;
    try {
        work();
        ::_exit(0);
    } catch (const std::exception& failure) {
        std::fprintf(stderr, "%s\n", failure.what());
        ::_exit(1);
    }
}

bool ended_well(pid_t child) {
    int status = 0;
    ::waitpid(child, &status, 0);
    return WIFEXITED(status) && WEXITSTATUS(status) == 0;
}

Json task(int number) {
    return {
        {"id", "task-" + std::to_string(number)}, {"status", "running"}, {"prompt", std::string(3000, 'x')}};
}

// TAVREL_CRASHES=100 store_tests --gtest_filter=Crash.* for a longer run.
int rounds() {
    const char* const wanted = std::getenv("TAVREL_CRASHES");
    return wanted ? std::atoi(wanted) : 8;
}

TEST(Crash, LosesNoAnsweredRecordAndStopsNoStart) {
    TestWorkspace test;
    test.workspace.reset();
    int written = 0;
    for (int round = 0; round < rounds(); ++round) {
        int answers[2];
        ASSERT_EQ(::pipe(answers), 0);
        const pid_t writer = start([&] {
            Workspace workspace{test.file()};
            for (int next = written;; ++next) {
                save_record(*workspace.lock(), Table::tasks, task(next));
                if (::write(answers[1], &next, sizeof next) != sizeof next) return;
            }
        });
        ::close(answers[1]);
        int last = 0;
        int seen = 0;
        // The end comes at another moment of a write, a start or a checkpoint each time.
        const int wanted = round * 37 % 150;
        while (seen < wanted && ::read(answers[0], &last, sizeof last) == sizeof last)
            ++seen;
        ::usleep(static_cast<useconds_t>(round * 7919 % 3000));
        ::kill(writer, SIGKILL);
        ended_well(writer);
        while (::read(answers[0], &last, sizeof last) == sizeof last)
            ++seen;
        ::close(answers[0]);
        if (seen > 0) written = last + 1;

        ASSERT_NO_THROW(test.open_again());
        auto db = test.lock();
        const std::vector<Record> tasks = load_records(*db, Table::tasks);
        ASSERT_GE(static_cast<int>(tasks.size()), written) << "round " << round;
        for (std::size_t i = 0; i < tasks.size(); ++i) {
            ASSERT_EQ((*tasks[i])["id"], "task-" + std::to_string(i));
            ASSERT_EQ((*tasks[i])["status"], "interrupted");
        }
        written = static_cast<int>(tasks.size());
        Rows check = db->query("PRAGMA integrity_check");
        ASSERT_TRUE(check.next() && check.text(0) == "ok");
    }
}

TEST(Processes, WriteAndReadTheSameFileAtOnce) {
    TestWorkspace test;
    test.workspace.reset();
    std::filesystem::remove(test.file());  // whoever comes first makes it
    std::vector<pid_t> children;
    for (int writer = 0; writer < 2; ++writer) {
        children.push_back(start([&] {
            Workspace workspace{test.file()};
            for (int i = 0; i < 100; ++i) {
                auto db = workspace.lock();
                Savepoint savepoint{*db, "both"};
                load_record(*db, Table::tasks, "task-0");
                save_record(*db, Table::tasks, task(writer * 1000 + i));
                savepoint.release();
            }
        }));
    }
    for (int reader = 0; reader < 2; ++reader) {
        children.push_back(start([&] {
            while (!std::filesystem::exists(test.file()))
                ::usleep(1000);
            const auto db = open_read_only(test.file());
            while (!has_schema(*db))
                ::usleep(1000);
            for (int i = 0; i < 100; ++i)
                find_records(*db, Table::tasks, {.statuses = {"running"}});
        }));
    }
    for (const pid_t child : children)
        EXPECT_TRUE(ended_well(child));
    Workspace workspace{test.file()};
    EXPECT_EQ(find_ids(*workspace.lock(), Table::tasks, {}).size(), 200);
}

TEST(Workspace, OpenedASecondTimeLeavesRunningWorkAlone) {
    TestWorkspace test;
    save_record(*test.lock(), Table::tasks, task(1));
    { Workspace second{test.file()}; }
    EXPECT_EQ((*load_record(*test.lock(), Table::tasks, "task-1"))["status"], "running");
    test.open_again();
    EXPECT_EQ((*load_record(*test.lock(), Table::tasks, "task-1"))["status"], "interrupted");
}

}  // namespace
