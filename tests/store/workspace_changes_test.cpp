#include "store/page/workspace_changes.h"

#include <gmock/gmock.h>

#include "store/page/pictures.h"
#include "test_workspace.h"

using namespace store;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

struct PageChanges : testing::Test {
    void save(Table table, const Json& record) { save_record(db, table, record); }
    // Returns what has changed since the last call.
    Json next_changes() {
        Json reply = serialize_workspace_changes(find_workspace_changes(db, cursor));
        cursor = reply["cursor"];
        return reply["lists"];
    }

    TestWorkspace test;
    store::Workspace::Guard guard = test.lock();
    Connection& db = *guard;
    std::string cursor;
};

std::vector<std::string> ids(const Json& list) {
    std::vector<std::string> found;
    for (const Json& record : base::array(list, "records"))
        found.push_back(record["id"]);
    return found;
}

TEST_F(PageChanges, ContainOnlyWhatHasChanged) {
    save(Table::agents, {{"id", "ada"}, {"name", "Ada"}});
    save(Table::agents, {{"id", "bob"}, {"name", "Bob"}});
    save(Table::tasks, {{"id", "run"}, {"status", "running"}});
    const Json first = next_changes();
    EXPECT_THAT(ids(first["agents"]), ElementsAre("ada", "bob"));
    EXPECT_EQ(first["agents"]["whole"], true);
    EXPECT_THAT(first["projects"]["records"], IsEmpty());
    EXPECT_EQ(next_changes(), Json::object());

    save(Table::settings, {{"id", "routing"}, {"mode", "quality"}});
    EXPECT_EQ(next_changes(),
              (Json{{"settings", {{"records", {{{"id", "routing"}, {"mode", "quality"}}}}}}}));

    save(Table::tasks, {{"id", "run"}, {"status", "completed"}});
    delete_record(db, Table::agents, "ada");
    const Json changed = next_changes();
    EXPECT_EQ(changed["tasks"]["records"][0]["status"], "completed");
    EXPECT_EQ(changed["agents"], (Json{{"records", Json::array()}, {"removed", {"ada"}}}));
}

TEST_F(PageChanges, ContainEverythingIfTheCursorIsUnknown) {
    save(Table::agents, {{"id", "ada"}, {"name", "Ada"}});
    next_changes();
    {
        const Savepoint undone{db, "test"};
        save(Table::agents, {{"id", "ada"}, {"name", "Eve"}});
        EXPECT_EQ(next_changes()["agents"]["records"][0]["name"], "Eve");
    }
    const Json after = next_changes();
    EXPECT_EQ(after["agents"]["whole"], true);
    EXPECT_EQ(after["agents"]["records"][0]["name"], "Ada");
    for (const char* const strange : {"", "other 1 1 1 1 1 1 1", "x"}) {
        cursor = strange;
        EXPECT_EQ(next_changes()["agents"]["whole"], true) << strange;
    }
}

TEST_F(PageChanges, IncludeActiveAndLatestRuns) {
    save(Table::tasks, {{"id", "old"}, {"status", "completed"}});
    save(Table::tasks, {{"id", "of an agent"}, {"status", "completed"}, {"agentId", "ada"}});
    save(Table::tasks, {{"id", "waits"}, {"status", "waiting-approval"}});
    save(Table::tasks, {{"id", "copy"}, {"status", "completed"}, {"pendingMerge", true}});
    for (int i = 0; i < 100; ++i)
        save(Table::tasks, {{"id", std::to_string(i)}, {"status", "completed"}});
    const std::vector<std::string> runs = ids(next_changes()["tasks"]);
    ASSERT_EQ(runs.size(), 103);
    EXPECT_EQ(runs[0], "of an agent");  // the page "Work" stays in the dock because of it
    EXPECT_EQ(runs[1], "waits");
    EXPECT_EQ(runs[2], "copy");
    EXPECT_EQ(runs[102], "99");
}

TEST_F(PageChanges, ShortenLongRuns) {
    Json changes = Json::array();
    for (int i = 0; i < 250; ++i)
        changes.push_back({{"path", std::to_string(i)}, {"status", "M"}});
    save(Table::tasks, {{"id", "long"},
                        {"status", "completed"},
                        {"output", std::string(20'000, 'x')},
                        {"requestMessages", {1}},
                        {"changes", changes},
                        {"diff", "+"},
                        {"checks", {{"command", "npm test"}, {"ok", false}, {"output", "3 tests failed"}}},
                        {"activity", {{{"kind", "say"}}, {{"kind", "read"}}, {{"kind", "web"}}}},
                        {"lateSteps", {{{"kind", "read"}}}}});
    save(Table::tasks, {{"id", "short"}, {"status", "completed"}, {"output", "Yes"}, {"projectId", nullptr}});
    save(Table::tasks, {{"id", "huge"}, {"changes", {changes[0]}}, {"changeCount", 90'000}});
    const Json runs = next_changes()["tasks"]["records"];
    EXPECT_EQ(runs[2]["changeCount"], 90'000);
    EXPECT_EQ(runs[0]["output"], std::string(400, 'x') + "…");
    EXPECT_EQ(runs[0]["changes"].size(), 200);
    EXPECT_EQ(runs[0]["changeCount"], 250);
    EXPECT_EQ(runs[0]["checks"]["ok"], false);
    EXPECT_EQ(runs[0]["steps"], 3);
    EXPECT_EQ(runs[0]["cut"], true);
    EXPECT_FALSE(runs[0].contains("requestMessages"));
    EXPECT_EQ(
        runs[1],
        (Json{{"id", "short"}, {"status", "completed"}, {"output", "Yes"}, {"hasDiff", false}, {"row", 2}}));
}

TEST_F(PageChanges, OmitInternalSettings) {
    const std::pair<Json, Json> cases[] = {
        {{{"id", "api-key:a"}, {"key", "secret"}}, nullptr},
        {{{"id", "startup-times"}, {"kind", "startup-times"}}, nullptr},
        {{{"id", "s"}, {"kind", "cli-session"}}, nullptr},
        {{{"id", "b"}, {"kind", "environment-binding"}, {"files", {1}}, {"content", "x"}, {"name", "n"}},
         {{"id", "b"}, {"kind", "environment-binding"}, {"name", "n"}}},
    };
    next_changes();
    for (const auto& [stored, shown] : cases) {
        save(Table::settings, stored);
        const Json settings = next_changes();
        EXPECT_EQ(settings.contains("settings") ? settings["settings"]["records"].back() : Json(), shown)
            << stored;
    }
    save(Table::memory, {{"id", "n"}, {"text", "Tea"}});
    save(Table::memory, {{"id", "g"}, {"text", "A run"}, {"generated", true}});
    EXPECT_THAT(ids(next_changes()["memory"]), ElementsAre("n"));
}

TEST_F(PageChanges, ReplacePicturesByUrls) {
    const std::string picture = "data:image/png;base64," + std::string(4000, 'A');
    save(Table::agents, {{"id", "ada\nx"}, {"name", "Ada"}, {"avatar", picture}});
    save(Table::agents, {{"id", "bob"}, {"avatar", "fox"}});
    const Json agents = next_changes()["agents"]["records"];
    EXPECT_EQ(agents[1]["avatar"], "fox");
    const std::string address = agents[0]["avatar"];
    EXPECT_TRUE(address.starts_with(picture_url_prefix)) << address;
    EXPECT_TRUE(find_picture(db, address) == picture);
    EXPECT_EQ(read_picture(picture)->type, "image/png");
    EXPECT_EQ(read_picture(picture)->bytes, std::string(3000, '\0'));

    EXPECT_TRUE(with_picture_data(db, {{"id", "ada\nx"}, {"avatar", address}})["avatar"] == picture);
    delete_record(db, Table::agents, "ada\nx");
    EXPECT_EQ(with_picture_data(db, {{"id", "copy"}, {"avatar", address}}), (Json{{"id", "copy"}}));
    for (const char* const elsewhere : {"/bridge/picture/", "/bridge/picture/x/1", "/etc/passwd"})
        EXPECT_EQ(find_picture(db, elsewhere), std::nullopt);
}

}  // namespace
