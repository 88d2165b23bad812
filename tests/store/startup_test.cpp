#include "store/startup.h"

#include <gmock/gmock.h>

#include "base/failure.h"
#include "base/time.h"
#include "first_workspace.h"
#include "store/chats/conversations.h"
#include "store/chats/messages.h"
#include "store/records.h"
#include "store/settings.h"
#include "test_workspace.h"

using namespace store;

namespace {

TEST(Startup, OpensWhatTheFirstVersionSaved) {
    TestWorkspace test;
    test.workspace.reset();
    std::filesystem::remove(test.file());
    Connection{test.file(), Connection::read_write}.run_script(first_workspace);
    test.reopen();
    auto db = test.lock();
    EXPECT_EQ((*load_record(*db, Table::agents, "ada"))["name"], "Ada");
    EXPECT_EQ((*load_record(*db, Table::tasks, "task"))["cost"], 0.25);
    EXPECT_EQ(interface_language(*db), "cs");
    EXPECT_EQ(load_conversation(*db, "chat")["header"]["agentId"], "ada");
    EXPECT_EQ(load_messages(*db, "chat")["messages"][0]["text"], "Kolik je hodin?");
}

TEST(Startup, CreatesTheFirstRecordsOfANewWorkspace) {
    TestWorkspace test;
    {
        auto db = test.lock();
        EXPECT_THAT(find_ids(*db, Table::providers, {}),
                    testing::ElementsAre("openai", "anthropic", "zozeva", "ollama"));
        save_record(*db, Table::providers, {{"id", "openai"}, {"name", "Mine"}});
        delete_record(*db, Table::providers, "ollama");
    }
    test.reopen();
    auto db = test.lock();
    EXPECT_EQ((*load_record(*db, Table::providers, "openai"))["name"], "Mine");
    EXPECT_TRUE(load_record(*db, Table::providers, "ollama"));
}

TEST(Startup, MarksWorkThatWasInterrupted) {
    struct {
        Table table;
        Json record;
        Json expected;  // null: unchanged
    } const cases[] = {
        {Table::tasks,
         {{"id", "1"}, {"status", "preparing-attachments"}, {"prompt", "x"}},
         {{"id", "1"},
          {"status", "interrupted"},
          {"prompt", "x"},
          {"error", "Application stopped before this run completed. Review before retrying."}}},
        {Table::tasks,
         {{"id", "3"}, {"status", "running"}, {"partialOutput", ""}, {"finalOutput", "I look at it"}},
         {{"id", "3"},
          {"status", "interrupted"},
          {"partialOutput", "I look at it"},
          {"finalOutput", "I look at it"},
          {"error", "Application stopped before this run completed. Review before retrying."}}},
        {Table::tasks, {{"id", "2"}, {"status", "waiting-approval"}}, nullptr},
        {Table::import_jobs,
         {{"id", "1"}, {"status", "committing"}},
         {{"id", "1"}, {"status", "interrupted"}}},
        {Table::import_jobs, {{"id", "2"}, {"status", "completed"}}, nullptr},
        {Table::settings,
         {{"id", "team"}, {"kind", "team-run"}, {"status", "running"}},
         {{"id", "team"},
          {"kind", "team-run"},
          {"status", "interrupted"},
          {"error",
           "Application restarted. Team stages do not resume automatically; review completed outputs before "
           "starting again."}}},
        {Table::settings, {{"id", "other"}, {"kind", "other"}, {"status", "running"}}, nullptr},
        {Table::settings,
         {{"id", "tool-install:git"}, {"status", "running"}},
         {{"id", "tool-install:git"}, {"status", "interrupted"}, {"finishedAt", 1'800'000'000}}},
        {Table::settings, {{"id", "tool-install:gh"}, {"status", "done"}}, nullptr},
    };
    TestWorkspace test;
    for (const auto& [table, record, expected] : cases)
        save_record(*test.lock(), table, record);
    test.lock()->run("INSERT INTO staged VALUES('job','1',x'00')");
    const base::TestClock clock{1'800'000'000};
    test.reopen();
    auto db = test.lock();
    for (const auto& [table, record, expected] : cases)
        EXPECT_EQ(*load_record(*db, table, base::text(record, "id")), expected.is_null() ? record : expected);
}

TEST(Startup, DropsPlaceholderAccountsOnceWhenNothingUsesThem) {
    TestWorkspace test;
    {
        auto db = test.lock();
        delete_record(*db, Table::settings, "placeholder-accounts-dropped");
        save_record(*db, Table::accounts, {{"id", "zozeva-local"}});
        save_record(*db, Table::accounts, {{"id", "ollama-local"}});
        save_record(*db, Table::agents, {{"id", "ada"}, {"accountId", "ollama-local"}});
    }
    test.reopen();
    EXPECT_THAT(find_ids(*test.lock(), Table::accounts, {}), testing::ElementsAre("ollama-local"));
    save_record(*test.lock(), Table::accounts, {{"id", "zozeva-local"}});
    test.reopen();
    EXPECT_EQ(find_ids(*test.lock(), Table::accounts, {}).size(), 2);
}

TEST(Startup, AssignsMissingAvatars) {
    TestWorkspace test;
    for (const char* const face : {"", "v3-01-tiko", "draw-4711"}) {
        Json agent{{"id", std::string{"agent "} + face}};
        if (*face) agent["avatar"] = face;
        save_record(*test.lock(), Table::agents, agent);
    }
    test.reopen();
    std::vector<Json> faces;
    for (const auto& agent : load_records(*test.lock(), Table::agents))
        faces.push_back((*agent)["avatar"]);
    EXPECT_THAT(faces, testing::ElementsAre("agent-avatar-01", "v3-01-tiko", "agent-avatar-03"));
}

TEST(Startup, NamesImportedSessionsAfterTheirFirstMessage) {
    TestWorkspace test;
    {
        auto db = test.lock();
        delete_record(*db, Table::settings, "migration:sessions-retitled");
        const auto add = [&](const char* id, const char* title, const Json& first, const Json& second) {
            db->run("INSERT INTO conversations VALUES(?1,'','',?2)", id,
                    Blob{seal_payload({{"title", title}})});
            int position = 0;
            for (const Json& text : {first, second}) {
                db->run("INSERT INTO messages VALUES(?1,?2,?3,?4)",
                        std::string{id} + std::to_string(position), id, position,
                        Blob{seal_payload({{"role", "user"}, {"text", text}})});
                ++position;
            }
        };
        add("a", "Imported codex session", "<environment>", " Fix  the\ttest \nplease");
        add("b", "Imported session", "[x]", "");
        add("c", "My own title", "Hello", "");
    }
    test.reopen();
    auto db = test.lock();
    std::vector<std::string> titles;
    Rows rows = db->query("SELECT payload FROM conversations");
    while (rows.next())
        titles.emplace_back(base::text(open_payload(rows.text(0)), "title"));
    EXPECT_THAT(titles, testing::ElementsAre("Fix the test", "Imported session", "My own title"));
}

}  // namespace
