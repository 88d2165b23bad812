#include "automation/journal.h"

#include <cstdlib>

#include "automation/workspace_with_agent.h"
#include "base/time.h"
#include "store/chats/conversations.h"
#include "store/failure_of.h"

using namespace automation;
using store::Table;

namespace {

class Journal : public WorkspaceWithAgent {
  protected:
    Journal() { ::setenv("TZ", "Europe/Prague", 1); }
    ~Journal() override { ::unsetenv("TZ"); }

    void finish(const char* id, const char* at, Json more = Json::object()) {
        Json task{{"id", id}, {"status", "completed"}, {"agentId", "ada"}, {"prompt", "Count"}};
        task["finishedAt"] = *base::parse_date_time(at);
        task.update(more);
        save_record(Table::tasks, task);
    }
    std::string titles_on(const std::string& day) {
        std::string titles;
        const Json items = journal_day(*test.workspace, day)["items"];
        for (const Json& item : items)
            titles += item["title"].get<std::string>() + ";";
        return titles;
    }
    const base::TestClock clock{*base::parse_date_time("2026-03-30T10:00:00Z")};
};

TEST_F(Journal, ListsTheFinishedRunsOfADay) {
    save_record(Table::projects, {{"id", "shop"}, {"name", "Shop"}});
    const std::string chat = store::create_conversation(*test.lock(), "claude", "shop", "ada");
    finish("late", "2026-03-28T22:59:59Z", {{"prompt", "\n\n Yesterday \nmore"}});
    finish("asked", "2026-03-28T13:00:00Z",
           {{"prompt", "Agent Ben writes:\n\nHow many?"}, {"askedBy", {{"agentId", "ben"}}}});
    finish("first", "2026-03-28T23:00:00Z",
           {{"conversationId", chat}, {"plansUpdated", {"Spring", "Spring"}}});
    finish("last", "2026-03-29T21:59:59Z",
           {{"status", "failed"}, {"prompt", std::string(141, 'x')}, {"originConversation", chat}});
    finish("next", "2026-03-29T22:00:00Z");  // 29 March has only 23 hours, so this is the next day
    finish("summary", "2026-03-29T12:00:00Z", {{"memorySummary", "c"}});
    finish("running", "2026-03-29T12:00:00Z", {{"status", "running"}});

    const Json day = journal_day(*test.workspace, "2026-03-29");
    EXPECT_EQ(day["done"], 1);
    EXPECT_EQ(day["failed"], 1);
    EXPECT_EQ(day["agents"], Json::array({{{"name", "ada"}, {"runs", 2}}}));
    EXPECT_EQ(day["projects"], Json::array({{{"name", "Shop"}, {"runs", 1}}}));
    EXPECT_EQ(day["plans"], Json{"Spring"});
    EXPECT_EQ(day["items"][1]["conversationId"], chat) << "the chat of a colleague that helped is hidden";
    EXPECT_EQ(titles_on("2026-03-29"), "Count;" + std::string(140, 'x') + "…;");
    EXPECT_EQ(titles_on("2026-03-28"), "How many?;Yesterday more;");
    EXPECT_EQ(failure_of([&] { journal_day(*test.workspace, "2026-02-30"); }), "Choose a day");
    EXPECT_EQ(failure_of([&] { journal_day(*test.workspace, "2026-3-1"); }), "Choose a day");
}

TEST_F(Journal, ListsDaysAndSavesNotes) {
    finish("one", "2026-03-28T12:00:00Z");
    finish("two", "2026-03-28T13:00:00Z");
    save_journal_note(*test.lock(), "2026-03-01", "Moved house");
    save_journal_note(*test.lock(), "2026-03-02", " ");
    EXPECT_EQ(journal_days(*test.workspace),
              Json::array({{{"day", "2026-03-30"}, {"runs", 0}, {"note", false}},
                           {{"day", "2026-03-28"}, {"runs", 2}, {"note", false}},
                           {{"day", "2026-03-01"}, {"runs", 0}, {"note", true}}}));
    EXPECT_EQ(journal_day(*test.workspace, "2026-03-01")["note"], "Moved house");
    EXPECT_EQ(failure_of([&] { save_journal_note(*test.lock(), "", "x"); }), "Choose a day");
}

}  // namespace
