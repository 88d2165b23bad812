#include "store/page/snapshot.h"

#include <gmock/gmock.h>

#include "store/records.h"
#include "test_workspace.h"

using namespace store;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

struct Snapshots : testing::Test {
    void save_task(const char* id, Json members = Json::object()) {
        members["id"] = id;
        save_record(db, Table::tasks, members);
    }
    // Returns what a client sends next after this reply.
    static Json next(const Json& reply) {
        return {{"taskEpoch", reply["taskEpoch"]},
                {"taskGeneration", reply["taskGeneration"]},
                {"restDigest", reply["restDigest"]}};
    }
    Json request_snapshot(const Json& request = Json::object()) {
        return serialize_snapshot(take_snapshot(db, request));
    }

    TestWorkspace test;
    store::Workspace::Guard guard = test.lock();
    Connection& db = *guard;
};

std::vector<std::string> ids(const Json& records) {
    std::vector<std::string> found;
    for (const Json& record : records)
        found.push_back(record["id"]);
    return found;
}

TEST_F(Snapshots, ContainEverythingFirstAndThenOnlyChanges) {
    for (const char* const id : {"c", "a", "b"})
        save_task(id);
    save_record(db, Table::agents, {{"id", "ada"}, {"name", "Ada"}});
    const Json first = request_snapshot();
    EXPECT_THAT(ids(first["tasks"]), ElementsAre("c", "a", "b"));
    EXPECT_THAT(first["taskIds"], ElementsAre("c", "a", "b"));
    EXPECT_FALSE(first["tasksDelta"]);
    EXPECT_THAT(ids(first["agents"]), ElementsAre("ada"));
    EXPECT_THAT(first["projects"], IsEmpty());

    const Json same = request_snapshot(next(first));
    EXPECT_EQ(same, (Json{{"taskEpoch", first["taskEpoch"]},
                          {"taskGeneration", first["taskGeneration"]},
                          {"restDigest", first["restDigest"]},
                          {"tasks", Json::array()},
                          {"tasksDelta", true},
                          {"taskIdsSame", true},
                          {"restSame", true}}));

    save_task("a", {{"status", "running"}});
    const Json changed = request_snapshot(next(same));
    EXPECT_THAT(ids(changed["tasks"]), ElementsAre("a"));
    EXPECT_THAT(changed["taskIds"], ElementsAre("c", "a", "b"));
    EXPECT_EQ(changed["taskGeneration"], first["taskGeneration"].get<int>() + 1);
    EXPECT_TRUE(changed["restSame"]);

    delete_record(db, Table::tasks, "c");
    save_record(db, Table::agents, {{"id", "ada"}, {"name", "Eve"}});
    const Json deleted = request_snapshot(next(changed));
    EXPECT_THAT(deleted["tasks"], IsEmpty());
    EXPECT_THAT(deleted["taskIds"], ElementsAre("a", "b"));
    EXPECT_EQ(deleted["agents"][0]["name"], "Eve");

    // A client with any other state gets everything.
    for (const Json& request :
         {Json{{"taskEpoch", "other"}, {"taskGeneration", 1}},
          Json{{"taskEpoch", first["taskEpoch"]}, {"taskGeneration", 99}},
          Json{{"taskEpoch", first["taskEpoch"]}, {"taskGeneration", -1}},
          Json{{"taskEpoch", first["taskEpoch"]}, {"taskGeneration", 1.5}}, Json{{"taskGeneration", 1}}})
        EXPECT_THAT(ids(request_snapshot(request)["tasks"]), ElementsAre("a", "b")) << request;
}

TEST_F(Snapshots, IgnoreRolledBackWritesAndIncludeThoseOfOthers) {
    save_task("a", {{"status", "queued"}});
    const Json first = request_snapshot();
    {
        const Savepoint savepoint{db, "test"};
        save_task("a", {{"status", "running"}});
        save_task("b");
        EXPECT_THAT(ids(request_snapshot(next(first))["tasks"]), ElementsAre("a", "b"));
    }
    const Json after = request_snapshot();
    EXPECT_THAT(after["taskIds"], ElementsAre("a"));
    EXPECT_EQ(after["tasks"][0]["status"], "queued");

    Connection other{test.file(), Connection::read_write};
    other.run("INSERT INTO tasks(id,payload) VALUES('c',?1)", Blob{seal_payload({{"id", "c"}})});
    EXPECT_THAT(ids(request_snapshot(next(after))["tasks"]), ElementsAre("c"));
}

TEST_F(Snapshots, SummarizeTasks) {
    const Json heavy{{"requestMessages", {1}}, {"logs", {"line"}},          {"accountSnapshot", {{"id", 1}}},
                     {"prompt", "say \"hi\""}, {"nested", {{"logs", {1}}}}, {"count", 7}};
    const auto with = [&](Json members) {
        members.update(heavy);
        return members;
    };
    save_task("done", with({{"status", "completed"}, {"diff", "+ line"}}));
    save_task("same", with({{"status", "failed"}, {"diff", ""}}));
    save_task("waiting", with({{"status", "waiting-approval"}}));
    const Json tasks = request_snapshot()["tasks"];
    ASSERT_EQ(tasks.size(), 3);
    const Json light{{"prompt", "say \"hi\""},
                     {"nested", {{"logs", {1}}}},
                     {"count", 7},
                     {"logs", Json::array()},
                     {"trimmed", true}};
    Json done = light;
    done.update({{"id", "done"}, {"status", "completed"}, {"hasDiff", true}});
    Json same = light;
    same.update({{"id", "same"}, {"status", "failed"}, {"hasDiff", false}});
    EXPECT_EQ(tasks[0], done);
    EXPECT_EQ(tasks[1], same);
    EXPECT_EQ(tasks[2], with({{"id", "waiting"}, {"status", "waiting-approval"}}));
    EXPECT_EQ(summarize_task(*load_record(db, Table::tasks, "done")), done);
}

TEST_F(Snapshots, ContainAllTasksBeyondTheCacheLimit) {
    for (int i = 0; i < 20; ++i)
        save_task(std::to_string(i).c_str(), {{"output", std::string(1 << 20, 'x')}});
    for (int time = 0; time < 2; ++time) {
        const Json tasks = request_snapshot()["tasks"];
        ASSERT_EQ(tasks.size(), 20);
        for (int i = 0; i < 20; ++i)
            EXPECT_EQ(tasks[i]["id"], std::to_string(i));
    }
}

TEST_F(Snapshots, ShortenTheWarningsOfImports) {
    save_record(db, Table::import_jobs, {{"id", "many"}, {"warnings", std::vector<int>(25, 1)}});
    save_record(db, Table::import_jobs, {{"id", "none"}});
    const Json imports = request_snapshot()["imports"];
    EXPECT_EQ(imports[0],
              (Json{{"id", "many"}, {"warnings", std::vector<int>(20, 1)}, {"warningCount", 25}}));
    EXPECT_EQ(imports[1], (Json{{"id", "none"}, {"warnings", nullptr}}));
}

}  // namespace
