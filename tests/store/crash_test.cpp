#include <csignal>
#include <fstream>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include "base/failure.h"
#include "store/imports/imports.h"
#include "store/imports/steps.h"
#include "store/records.h"
#include "test_workspace.h"

using namespace store;

namespace {

// Runs `work` in a child process, which exits with 0 on success.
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

bool exited_cleanly(pid_t child) {
    int status = 0;
    ::waitpid(child, &status, 0);
    return WIFEXITED(status) && WEXITSTATUS(status) == 0;
}

Json task(int number) {
    return {
        {"id", "task-" + std::to_string(number)}, {"status", "running"}, {"prompt", std::string(3000, 'x')}};
}

// For a longer run: TAVREL_CRASHES=100 store_tests --gtest_filter=Crash.*
int rounds() {
    const char* const wanted = std::getenv("TAVREL_CRASHES");
    return wanted ? std::atoi(wanted) : 8;
}

TEST(Crash, LosesNoSavedRecordAndPreventsNoRestart) {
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
        // Each round kills the process at another moment of a write, a start or a checkpoint.
        const int wanted = round * 37 % 150;
        while (seen < wanted && ::read(answers[0], &last, sizeof last) == sizeof last)
            ++seen;
        ::usleep(static_cast<useconds_t>(round * 7919 % 3000));
        ::kill(writer, SIGKILL);
        exited_cleanly(writer);
        while (::read(answers[0], &last, sizeof last) == sizeof last)
            ++seen;
        ::close(answers[0]);
        if (seen > 0) written = last + 1;

        ASSERT_NO_THROW(test.reopen());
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

ImportedConversation imported(const std::string& id, int messages) {
    ImportedConversation conversation{.id = id, .source_id = id, .provider = "openai", .account_id = "a"};
    for (int i = 0; i < messages; ++i) {
        const std::string message = id + "-" + std::to_string(i);
        conversation.messages.push_back(
            {.id = message, .source_id = message, .role = "user", .text = std::string(500, 'x')});
    }
    return conversation;
}

TEST(Crash, LeavesAnImportWholeOrNotAtAll) {
    constexpr int conversations = 40;
    TestWorkspace test;
    test.workspace.reset();
    for (int round = 0; round < rounds(); ++round) {
        int begun[2];
        ASSERT_EQ(::pipe(begun), 0);
        const pid_t importer = start([&] {
            Workspace workspace{test.file()};
            const std::atomic<bool> cancelled = false;
            for (int job = 0;; ++job) {
                // From the second job on, every second conversation exists already and gets more messages.
                const std::string name = std::to_string(round) + "-" + std::to_string(job);
                for (int i = 0; i < conversations; ++i) {
                    const std::string id =
                        i % 2 ? "shared-" + std::to_string(i) : name + "-" + std::to_string(i);
                    ImportedConversation conversation = imported(id, 10);
                    if (i % 2) conversation.messages.push_back(imported(name + "-" + id, 1).messages[0]);
                    stage_conversation(workspace, name, conversation);
                }
                if (::write(begun[1], "x", 1) != 1) return;
                commit_import(workspace, name, "", cancelled);
            }
        });
        ::close(begun[1]);
        char byte = 0;
        for (int jobs = 0; jobs <= round % 3; ++jobs)
            ASSERT_EQ(::read(begun[0], &byte, 1), 1);
        ::usleep(static_cast<useconds_t>(round * 7919 % 60'000));
        ::kill(importer, SIGKILL);
        exited_cleanly(importer);
        ::close(begun[0]);

        ASSERT_NO_THROW(test.reopen());
        {
            const std::lock_guard import_lock{test.workspace->import_mutex()};
            clear_abandoned_imports(*test.workspace);
        }
        auto db = test.lock();
        const auto number = [&](const char* sql) {
            Rows rows = db->query(sql);
            return rows.next() ? rows.integer(0) : -1;
        };
        ASSERT_EQ(number("SELECT count(*) FROM staged"), 0);
        const std::int64_t own = number("SELECT count(*) FROM conversations WHERE id NOT LIKE 'shared-%'");
        const std::int64_t jobs = own / (conversations / 2);
        ASSERT_EQ(own % (conversations / 2), 0) << "round " << round;
        const std::int64_t shared = jobs > 0 ? conversations / 2 : 0;
        ASSERT_EQ(number("SELECT count(*) FROM messages"), own * 10 + shared * (10 + jobs));
        ASSERT_FALSE(db->query("PRAGMA foreign_key_check").next());
        Rows check = db->query("PRAGMA integrity_check");
        ASSERT_TRUE(check.next() && check.text(0) == "ok");
    }
}

// A process that writes without pause must not prevent checkpoints of the log.
TEST(Log, IsCheckpointedDuringContinuousWrites) {
    TestWorkspace test;
    const std::filesystem::path log = test.file().native() + "-wal";
    const auto beginning = [&] {
        std::string header(32, '\0');
        std::ifstream{log}.read(header.data(), 32);
        return header;
    };
    save_record(*test.lock(), Table::tasks, task(0));
    const std::string first = beginning();
    Json large = task(1);
    large["prompt"] = std::string(200'000, 'x');
    while (beginning() == first)
        save_record(*test.lock(), Table::tasks, large);
    EXPECT_LT(std::filesystem::file_size(log), 100 << 20);
}

TEST(Processes, WriteAndReadTheSameFileAtOnce) {
    TestWorkspace test;
    test.workspace.reset();
    std::filesystem::remove(test.file());  // the first process creates it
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
        EXPECT_TRUE(exited_cleanly(child));
    Workspace workspace{test.file()};
    EXPECT_EQ(find_ids(*workspace.lock(), Table::tasks, {}).size(), 200);
}

TEST(Workspace, KeepsRunningWorkIfOpenedASecondTime) {
    TestWorkspace test;
    save_record(*test.lock(), Table::tasks, task(1));
    { Workspace second{test.file()}; }
    EXPECT_EQ((*load_record(*test.lock(), Table::tasks, "task-1"))["status"], "running");
    test.reopen();
    EXPECT_EQ((*load_record(*test.lock(), Table::tasks, "task-1"))["status"], "interrupted");
}

}  // namespace
