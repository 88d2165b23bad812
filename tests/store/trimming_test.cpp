#include "store/trimming.h"

#include <gmock/gmock.h>

#include "base/time.h"
#include "store/chats/search.h"
#include "store/disk_space.h"
#include "store/records.h"
#include "test_workspace.h"

using namespace store;

namespace {

class OldRuns : public testing::Test {
  protected:
    Json load(Table table, const std::string& id) { return *load_record(*test.lock(), table, id); }

    TestWorkspace test;
    const std::int64_t now = base::now_seconds();
    const std::int64_t long_ago = now - 2'592'000;
};

TEST_F(OldRuns, LoseOnlyTheirRequest) {
    const Json request = {{"requestMessages", {"hello"}}, {"output", "Hi"}, {"createdAt", 1}};
    const std::pair<Json, bool> cases[] = {
        {{{"status", "completed"}, {"finishedAt", long_ago}}, true},
        {{{"status", "interrupted"}}, true},  // without an end, its beginning counts
        {{{"status", "blocked"}}, true},
        {{{"status", "failed"}, {"finishedAt", long_ago + 60}}, false},
        {{{"status", "waiting-approval"}}, false},
        {{{"status", "completed"}, {"requestMessages", Json::array()}, {"projectContext", ""}}, false},
        {{{"status", "completed"}, {"requestMessages", nullptr}, {"projectContext", "x"}}, true},
    };
    test.lock()->run("INSERT INTO tasks VALUES('damaged','x')");
    int number = 0;
    for (const auto& [more, is_trimmed] : cases) {
        Json run = request;
        run.update(more);
        run["id"] = std::to_string(++number);
        for (const Table table : {Table::tasks, Table::agent_runs}) {
            save_record(*test.lock(), table, run);
        }
    }
    trim_old_runs(*test.workspace, {});
    number = 0;
    for (const auto& [more, is_trimmed] : cases) {
        const std::string id = std::to_string(++number);
        for (const Table table : {Table::tasks, Table::agent_runs}) {
            const Json run = load(table, id);
            EXPECT_EQ(run.contains("requestTrimmedAt"), is_trimmed) << more;
            EXPECT_EQ(run.contains("requestMessages"), !is_trimmed) << more;
            EXPECT_EQ(run["output"], "Hi");
        }
    }
}

TEST_F(OldRuns, AreCheckedAgainUntilOldEnough) {
    const auto add = [&](const char* id, const char* status, std::int64_t time = 1) {
        save_record(*test.lock(), Table::tasks,
                    {{"id", id}, {"status", status}, {"createdAt", time}, {"projectContext", "x"}});
    };
    add("first", "completed");
    add("when the clock was wrong", "completed", now + 1'000'000);
    add("open", "waiting-approval");
    add("last", "completed");
    trim_old_runs(*test.workspace, {});
    EXPECT_FALSE(load(Table::tasks, "last").contains("projectContext"));
    add("open", "rejected");
    trim_old_runs(*test.workspace, {});
    EXPECT_FALSE(load(Table::tasks, "open").contains("projectContext"));
}

TEST_F(OldRuns, FreeTheirDiskSpace) {
    for (int i = 0; i < 40; ++i) {
        save_record(*test.lock(), Table::tasks,
                    {{"id", std::to_string(i)},
                     {"status", "completed"},
                     {"createdAt", 1},
                     {"projectContext", std::string(1 << 20, 'x')}});
    }
    trim_old_runs(*test.workspace, {});
    shrink_workspace(*test.workspace);
    save_record(*test.lock(), Table::agents, {{"id", "ada"}, {"name", "Ada"}});
    EXPECT_THAT(find_text(*test.lock(), "ada"), testing::Optional(testing::ElementsAre("agents:ada")));
    test.reopen();
    EXPECT_LT(std::filesystem::file_size(test.file()), 35u << 20);
}

}  // namespace
