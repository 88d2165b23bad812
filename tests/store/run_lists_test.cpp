#include "store/page/run_lists.h"

#include <gmock/gmock.h>

#include "test_workspace.h"

using namespace store;
using testing::ElementsAre;

namespace {

std::vector<std::string> ids(const std::vector<StoredRun>& runs) {
    std::vector<std::string> found;
    for (const Json& run : serialize_runs(runs))
        found.push_back(run["id"]);
    return found;
}

TEST(RunLists, FindFinishedWork) {
    TestWorkspace test;
    const auto db = test.lock();
    const auto save = [&](const char* id, Json members) {
        members["id"] = id;
        if (!members.contains("status")) members["status"] = "completed";
        save_record(*db, Table::tasks, members);
    };
    save("long", {{"createdAt", 1}, {"finishedAt", 90}, {"agentId", "ada"}, {"prompt", "Paint the fence"}});
    save("quick", {{"createdAt", 50}, {"finishedAt", 51}, {"projectId", "garden"}, {"output", "A fence"}});
    save("refused", {{"createdAt", 60}, {"status", "rejected"}, {"agentId", "ada"}});
    save("changed", {{"createdAt", 2}, {"finishedAt", 3}, {"changes", {{{"path", "a"}}}}});
    save("hidden", {{"createdAt", 70}, {"hidden", true}});
    save("summary", {{"createdAt", 70}, {"memorySummary", "chat"}});
    save("running", {{"createdAt", 80}, {"status", "running"}});

    const auto found = [&](const Json& filters) {
        const EndedRuns runs = find_ended_runs(*db, read_ended_search(filters));
        EXPECT_EQ(runs.total - static_cast<std::size_t>(base::integer(filters, "offset")), runs.page.size());
        return ids(runs.page);
    };
    EXPECT_THAT(found({}), ElementsAre("long", "refused", "quick", "changed"));
    EXPECT_THAT(found({{"offset", 3}}), ElementsAre("changed"));
    EXPECT_THAT(found({{"agent", "ada"}}), ElementsAre("long", "refused"));
    EXPECT_THAT(found({{"agent", "ada"}, {"statuses", {"rejected", "cancelled"}}}), ElementsAre("refused"));
    EXPECT_THAT(found({{"project", "garden"}}), ElementsAre("quick"));
    EXPECT_THAT(found({{"changed", true}}), ElementsAre("changed"));
    EXPECT_THAT(found({{"query", "fence"}}), ElementsAre("long", "quick"));
    EXPECT_THAT(found({{"query", "fence pai"}}), ElementsAre("long"));
    // Older runs are not in the search index yet.
    EXPECT_TRUE(find_ended_runs(*db, read_ended_search({{"query", "roof"}})).indexing);
    EXPECT_FALSE(find_ended_runs(*db, read_ended_search({})).indexing);
}

TEST(RunLists, ShortenLongTexts) {
    TestWorkspace test;
    const auto db = test.lock();
    const std::string words(5000, 'a');
    save_record(*db, Table::tasks,
                {{"id", "t"},
                 {"status", "completed"},
                 {"savedNotes", {words}},
                 {"postsLost", Json::array({{{"channel", "x"}, {"text", words}}})}});
    const Json run = serialize_runs(find_ended_runs(*db, read_ended_search({})).page)[0];
    EXPECT_LT(run.dump().size(), 1500u);
    EXPECT_EQ(run["postsLost"][0]["channel"], "x");
    EXPECT_EQ(run["cut"], true);
}

}  // namespace
