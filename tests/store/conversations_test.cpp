#include "store/chats/conversations.h"

#include <gmock/gmock.h>

#include "base/failure.h"
#include "base/time.h"
#include "failure_of.h"
#include "store/chats/export.h"
#include "store/chats/listing.h"
#include "store/chats/messages.h"
#include "store/chats/organization.h"
#include "store/chats/search.h"
#include "store/chats/snippets.h"
#include "store/deletion.h"
#include "store/records.h"
#include "store/unreadable_records.h"
#include "test_workspace.h"

using namespace store;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

struct Conversations : testing::Test {
    Conversations() {
        save_record(db, Table::accounts, {{"id", "account"}, {"provider", "openai"}});
        save_record(db, Table::projects, {{"id", "garden"}, {"name", "Garden"}});
        save_record(db, Table::projects, {{"id", "house"}, {"name", "House"}});
    }
    std::string chat(const Json& header = Json::object(), std::string_view project = "") {
        const std::string id = create_conversation(db, "account", project, "");
        Json changed = *load_header(db, id);
        changed.update(header);
        db.run("UPDATE conversations SET payload=?2 WHERE id=?1", id, Blob{seal_payload(changed)});
        return id;
    }
    std::vector<std::string> found(const Json& filters) {
        const Search search = read_search(filters);
        const Json list = list_conversations(find_conversations(db, search), search);
        std::vector<std::string> titles;
        for (const Json& item : list["items"])
            titles.push_back(item["title"]);
        EXPECT_EQ(list["total"], titles.size());
        return titles;
    }

    TestWorkspace test;
    store::Workspace::Guard guard = test.lock();
    Connection& db = *guard;
};

TEST_F(Conversations, BeginEmptyForAnAccountAndProject) {
    const base::TestClock clock{1'700'000'000};
    const std::string id = create_conversation(db, "account", "garden", "ada");
    const Json loaded = load_messages(db, id);
    EXPECT_EQ(loaded["header"], (Json{{"id", id},
                                      {"title", "New conversation"},
                                      {"accountId", "account"},
                                      {"provider", "openai"},
                                      {"agentId", "ada"},
                                      {"timestamp", 1'700'000'000},
                                      {"type", "native"}}));
    EXPECT_EQ(loaded["organization"], (Json{{"projectId", "garden"},
                                            {"title", ""},
                                            {"pinned", false},
                                            {"archived", false},
                                            {"tags", Json::array()}}));
    EXPECT_THAT(loaded["messages"], IsEmpty());
    EXPECT_EQ(failure_of([&] { create_conversation(db, "nobody", "", ""); }), "Account not found");
    EXPECT_EQ(failure_of([&] { create_conversation(db, "account", "moon", ""); }), "Unknown project");
}

TEST_F(Conversations, KeepTheirMessagesInOrder) {
    const std::string id = chat();
    for (int i = 0; i < 30; ++i) {
        append_message(db, id, i % 2 ? "assistant" : "user", std::to_string(i), {{"taskId", i / 2}});
        if (i % 6 == 0) append_message(db, id, "note", "between", nullptr);
    }
    EXPECT_EQ(load_messages(db, id)["messages"].size(), 35);
    Json recent = load_recent_messages(db, id)["messages"];
    ASSERT_EQ(recent.size(), 20);
    EXPECT_EQ(recent.front()["text"], "10");
    EXPECT_EQ(recent.back()["text"], "29");

    EXPECT_EQ(failure_of([&] { append_message(db, "nowhere", "user", "lost", nullptr); }), database_failure);
    EXPECT_THAT(*find_text(db, "lost"), IsEmpty());

    const std::string branched = chat({{"currentNode", "x"}});
    for (int i = 0; i < 25; ++i)
        append_message(db, branched, "user", "", nullptr);
    EXPECT_EQ(load_recent_messages(db, branched)["messages"].size(), 25);
}

TEST_F(Conversations, OpenWithTheirNewestMessagesWhenTheyAreLong) {
    const std::string id = chat();
    for (int i = 0; i < 40; ++i)
        append_message(db, id, "user", std::to_string(i), nullptr);
    const auto first_and_earlier = [&](std::size_t enough) {
        const Json loaded = load_newest_messages(db, id, enough);
        EXPECT_EQ(loaded["messages"].back()["text"], "39");
        return std::pair{loaded["messages"][0]["text"], base::integer(loaded, "earlier")};
    };
    EXPECT_EQ(first_and_earlier(9), (std::pair{Json("31"), std::int64_t{31}}));
    EXPECT_EQ(first_and_earlier(10), (std::pair{Json("0"), std::int64_t{0}}));
    EXPECT_EQ(first_and_earlier(0), (std::pair{Json("0"), std::int64_t{0}}));
}

TEST_F(Conversations, BranchWhereAMessageWasEdited) {
    const std::string id = chat();
    const auto words = [&](const std::optional<std::string>& end) {
        std::string all;
        const Json loaded = load_recent_messages(db, id, end);
        for (const Json& message : loaded["messages"])
            all += base::text(message, "text");
        return all;
    };
    const auto say = [&](const char* text, const std::optional<std::string>& parent = std::nullopt) {
        return append_message(db, id, "user", text, nullptr, parent);
    };
    say("a");
    const std::string first = say("b");
    const std::string last = say("c");
    say("d", first);
    say("e");
    EXPECT_EQ(words(std::nullopt), "abde");
    EXPECT_EQ(words(last), "abc");
    EXPECT_EQ(words(""), "");
    say("f", "");
    EXPECT_EQ(words(std::nullopt), "f");
}

TEST_F(Conversations, ContinueASessionOnlyRightAfterItsAnswer) {
    const auto continues = [&](const Json& answer, const char* last_task) {
        const std::string id = chat();
        append_message(db, id, "user", "first", {{"taskId", "one"}});
        append_message(db, id, "assistant", "answer", answer);
        append_message(db, id, "user", "second", {{"taskId", "two"}});
        return continues_session(db, id, {{"id", "two"}}, last_task);
    };
    EXPECT_TRUE(continues({{"taskId", "one"}}, "one"));
    EXPECT_FALSE(continues({{"taskId", "one"}}, ""));
    EXPECT_FALSE(continues({{"taskId", "other"}}, "one"));
    EXPECT_FALSE(continues({{"taskId", "one"}, {"tavrelNote", "stopped"}}, "one"));
    EXPECT_FALSE(continues_session(db, "nowhere", {{"id", "two"}}, "one"));

    const std::string conversation = chat();
    save_record(db, Table::tasks, {{"id", "one"}, {"conversationId", conversation}});
    Json part{{"id", "one, part 2"}, {"conversationId", conversation}, {"continued", true}};
    save_record(db, Table::tasks, part);
    append_message(db, conversation, "assistant", "answer", {{"taskId", "one"}});
    append_message(db, conversation, "user", "second", {{"taskId", "two"}});
    EXPECT_TRUE(continues_session(db, conversation, {{"id", "two"}}, "one")) << "part 2 has not started yet";
    part["startedAt"] = 1;
    save_record(db, Table::tasks, part);
    EXPECT_FALSE(continues_session(db, conversation, {{"id", "two"}}, "one"))
        << "the session doesn't contain part 2";
    db.run("UPDATE messages SET payload=?1", Blob{"not sealed"});
    EXPECT_FALSE(
        continues_session(db, readable_conversations(db).conversations->front()->id, {{"id", "two"}}, "one"));
}

TEST_F(Conversations, AreFilteredAndSorted) {
    constexpr std::int64_t day = 1'704'067'200;  // 2024-01-01
    const std::string pinned = chat({{"title", "Pinned"}, {"timestamp", day - 1}});
    patch_organization(db, pinned, {{"pinned", true}});
    chat({{"title", "Garden"}, {"timestamp", (day + 86'399) * 1000}}, "garden");
    chat({{"title", "Ada's"}, {"agentId", "ada"}, {"timestamp", "2024-01-02T00:00:00Z"}});
    const std::string renamed = chat({{"title", "Old"}, {"timestamp", day}});
    patch_organization(db, renamed, {{"title", "Renamed"}});
    patch_organization(db, chat({{"title", "Archived"}}), {{"archived", true}});
    chat({{"title", "You are the lead of this team"}});
    chat({{"title", "Hidden"}, {"teamInternal", true}});

    EXPECT_THAT(found(Json::object()), ElementsAre("Pinned", "Renamed", "Ada's", "Garden"));
    EXPECT_THAT(found({{"archived", true}}), ElementsAre("Archived"));
    EXPECT_THAT(found({{"project", "garden"}}), ElementsAre("Garden"));
    EXPECT_THAT(found({{"agent", "ada"}, {"kind", "native"}, {"account", "account"}}), ElementsAre("Ada's"));
    EXPECT_THAT(found({{"provider", "anthropic"}}), IsEmpty());
    EXPECT_THAT(found({{"from", "2024-01-01"}, {"to", "2024-01-01"}}), ElementsAre("Renamed", "Garden"));
    EXPECT_THAT(found({{"from", "2024-01-01x"}, {"to", "soon"}}).size(), 4);
}

TEST_F(Conversations, AreFoundByWordsOfTheirTitleTagsAndMessages) {
    const std::string budget = chat({{"title", "Research & Development"}});
    append_message(db, budget, "user", "the Quarterly figures", nullptr);
    patch_organization(db, budget, {{"tags", {"finance"}}});
    chat({{"title", "Other"}});
    save_record(db, Table::tasks, {{"id", "t1"}, {"prompt", "quarterly report"}});

    for (const char* const query : {"quart", "research & dev", "FINANCE research"})
        EXPECT_THAT(found({{"query", query}}), ElementsAre("Research & Development")) << query;
    for (const char* const query : {"nothing", "&"})
        EXPECT_THAT(found({{"query", query}}), IsEmpty()) << query;
    EXPECT_EQ(found({{"query", " \t"}}).size(), 2);
    EXPECT_EQ(find_conversations(db, {.query = "quarterly"}).related,
              (Json{{{"id", "t1"}, {"kind", "tasks"}, {"title", "quarterly report"}}}));
    EXPECT_EQ(find_conversations(db, {}).related, Json::array());
}

TEST_F(Conversations, AreListedAPageAtATime) {
    for (int i = 0; i < 150; ++i)
        chat({{"title", std::to_string(i)}});
    const auto page = [&](std::uint32_t offset) {
        const Search search{.offset = offset};
        return list_conversations(find_conversations(db, search), search);
    };
    EXPECT_EQ(page(0)["items"].size(), 100);
    EXPECT_EQ(page(100)["items"].size(), 50);
    EXPECT_EQ(page(100)["items"][0]["title"], "49");
    EXPECT_THAT(page(500)["items"], IsEmpty());
    EXPECT_EQ(page(500)["total"], 150);
}

TEST_F(Conversations, RankTitleMatchesAboveMessageMatches) {
    patch_organization(db, chat({{"timestamp", 100}}), {{"title", "Invoice for the roof"}});
    const std::string letter = chat({{"title", "Letter"}, {"timestamp", 200}});
    append_message(db, letter, "user", "Is the invoice there?", nullptr);
    EXPECT_THAT(found({{"query", "invoice"}, {"order", "used"}}),
                ElementsAre("Letter", "Invoice for the roof"));
    EXPECT_THAT(found({{"query", "invoice"}, {"order", "title"}}),
                ElementsAre("Invoice for the roof", "Letter"));
}

TEST_F(Conversations, CanBeSortedByLastUse) {
    const std::string old = chat({{"title", "Old"}, {"timestamp", 100}});
    const std::string newer = chat({{"title", "Newer"}, {"timestamp", 200}});
    patch_organization(db, chat({{"title", "Pinned"}, {"timestamp", 50}}), {{"pinned", true}});
    save_record(db, Table::tasks, {{"id", "t"}, {"conversationId", old}, {"createdAt", 300}});
    EXPECT_THAT(found({{"order", "used"}}), ElementsAre("Pinned", "Old", "Newer"));
    EXPECT_THAT(found(Json::object()), ElementsAre("Pinned", "Newer", "Old"));
    save_record(db, Table::tasks, {{"id", "u"}, {"conversationId", "?"}, {"createdAt", 400}});
    EXPECT_THAT(found({{"order", "used"}}), ElementsAre("Pinned", "Old", "Newer"));
    save_record(db, Table::tasks, {{"id", "v"}, {"conversationId", newer}, {"createdAt", 300}});
    EXPECT_THAT(found({{"order", "used"}}), ElementsAre("Pinned", "Newer", "Old"));
    // An agent that helps works in its own conversation. That counts for the chat in which it was asked.
    save_record(db, Table::tasks,
                {{"id", "w"}, {"conversationId", "hidden"}, {"originConversation", old}, {"createdAt", 300}});
    EXPECT_THAT(found({{"order", "used"}}), ElementsAre("Pinned", "Old", "Newer"));
    // The clock was set back meanwhile.
    save_record(db, Table::tasks, {{"id", "x"}, {"conversationId", newer}, {"createdAt", 250}});
    EXPECT_THAT(found({{"order", "used"}}), ElementsAre("Pinned", "Newer", "Old"));
}

TEST_F(Conversations, AreFoundWithSnippetsOfMatchingLines) {
    const std::string id = chat({{"title", "Trip"}});
    append_message(db, id, "user", "Which train goes to Vienna?", nullptr);
    append_message(db, id, "assistant",
                   std::string(400, ' ') + "## Times\nThe **earliest** TRAIN to Víenna leaves at six.",
                   nullptr);
    append_message(db, id, "user", "Thanks", nullptr);
    const std::string japanese = chat({{"title", "出張"}});
    append_message(db, japanese, "user", "これは長い文章です。東京出張の準備について、会議資料も要ります。",
                   nullptr);
    const std::string arabic = chat({{"title", "شكر"}});
    append_message(db, arabic, "user", "شكرًا يا فيينا", nullptr);
    const std::string late = chat({{"title", "Offer"}});
    append_message(db, late, "user", "I took the prices from your list and left Viennese days out.", nullptr);
    Json items = {{{"id", id}}, {{"id", "gone"}}, {{"id", japanese}}, {{"id", arabic}}, {{"id", late}}};
    add_snippets(db, "vienn earl 東京 شكرا", items, [](const auto&) { return MessageRows{}; });
    EXPECT_THAT(items[0]["found"].get<std::string>(), testing::HasSubstr("The earliest TRAIN to Víenna"));
    EXPECT_THAT(items[0]["found"].get<std::string>(), testing::Not(testing::HasSubstr("#")));
    EXPECT_FALSE(items[1].contains("found"));
    EXPECT_THAT(items[2]["found"].get<std::string>(), testing::HasSubstr("東京出張の"));
    EXPECT_EQ(items[3]["found"], "شكرًا يا فيينا");
    EXPECT_EQ(items[4]["found"], "…your list and left Viennese days out.");
}

TEST_F(Conversations, AreFoundWithSnippetsOfOldMessages) {
    const std::string id = chat({{"title", "Trip"}});
    append_message(db, id, "user", "Is there a zebra crossing?", nullptr);
    remove_conversation_text(db, id);
    index_message(db, id, "Is there a zebra crossing?", 1);  // as after a start
    std::string much;
    while (much.size() < 2 << 20)
        much += "and so on ";
    append_message(db, id, "assistant", much, nullptr);
    Json items = {{{"id", id}}};
    add_snippets(db, "zebra cross", items, [&](const auto& conversations) {
        return find_matching_rows(db, "zebra cross", conversations);
    });
    EXPECT_EQ(items[0]["found"], "Is there a zebra crossing?");
}

TEST(Search, RejectsInvalidFilters) {
    const std::pair<Json, bool> cases[] = {
        {Json::object(), true},
        {{{"query", nullptr}, {"archived", nullptr}, {"offset", nullptr}, {"Query", 7}}, true},
        {{{"offset", 4'294'967'295u}}, true},
        {{{"offset", 4'294'967'296u}}, false},
        {{{"offset", -1}}, false},
        {{{"offset", 1.5}}, false},
        {{{"archived", "true"}}, false},
        {{{"account", 7}}, false},
        {Json::array(), false},
    };
    for (const auto& [filters, valid] : cases)
        EXPECT_EQ(failure_of([&] { read_search(filters); }), valid ? "" : "Invalid search filters")
            << filters;
}

TEST_F(Conversations, SummarizeActivityByProject) {
    chat({{"title", "A"}, {"timestamp", 100}}, "garden");
    chat({{"title", "B"}, {"timestamp", 100}}, "garden");
    chat({{"title", nullptr}, {"timestamp", 1'700'000'000'000}}, "house");
    patch_organization(db, chat(Json::object(), "house"), {{"archived", true}});
    for (int i = 0; i < 10; ++i)
        chat({{"title", std::to_string(i)}, {"timestamp", i}});
    const Json overview = activity_overview(find_conversations(db, {}));
    EXPECT_EQ(overview["projects"]["garden"],
              (Json{{"conversations", 2}, {"lastActivity", 100}, {"lastTitle", "B"}}));
    EXPECT_EQ(overview["projects"]["house"],
              (Json{{"conversations", 1}, {"lastActivity", 1'700'000'000}, {"lastTitle", "Untitled"}}));
    EXPECT_EQ(overview["projects"][""]["conversations"], 10);
    std::vector<std::string> recent;
    for (const Json& item : overview["recent"])
        recent.push_back(item["title"]);
    EXPECT_THAT(recent, ElementsAre("Untitled", "A", "B", "9", "8", "7", "6", "5"));

    const std::string old = chat({{"title", "Old"}, {"timestamp", 50}}, "garden");
    save_record(db, Table::tasks, {{"id", "t"}, {"conversationId", old}, {"createdAt", 200}});
    const Json used = activity_overview(find_conversations(db, {.by_use = true}))["projects"]["garden"];
    EXPECT_EQ(used, (Json{{"conversations", 3}, {"lastActivity", 200}, {"lastTitle", "Old"}}));
}

TEST_F(Conversations, RejectInvalidChanges) {
    const std::string id = chat();
    const auto texts = [](std::size_t count) { return Json(std::vector<std::string>(count, "x")); };
    const std::pair<Json, const char*> cases[] = {
        {{{"tags", texts(50)}, {"title", std::string(500, 'x')}}, ""},
        {{{"chatChoice", nullptr}}, ""},
        {{{"chatChoice", {{"accountId", "a"}, {"model", "m"}, {"effort", "medium"}}}}, ""},
        {{{"tags", texts(51)}}, "Invalid conversation changes"},
        {{{"tags", {1}}}, "Invalid conversation changes"},
        {{{"title", std::string(501, 'x')}}, "Invalid conversation changes"},
        {{{"pinned", 1}}, "Invalid conversation changes"},
        {{{"colour", "red"}}, "Invalid conversation changes"},
        {{{"chatChoice", {{"effort", "enormous"}}}}, "Invalid conversation changes"},
        {{{"chatChoice", {{"a", 1}, {"b", 1}, {"c", 1}, {"d", 1}}}}, "Invalid conversation changes"},
        {Json::object(), "No conversation changes supplied"},
        {Json::array(), "Invalid conversation changes"},
        {{{"projectId", "moon"}}, "Unknown project"},
    };
    for (const auto& [patch, message] : cases)
        EXPECT_EQ(failure_of([&] { patch_organization(db, id, patch); }), message) << patch;
    EXPECT_EQ(load_organization(db, id)->at("tags").size(), 50);
    EXPECT_EQ(failure_of([&] {
                  patch_organization(db, "nowhere", {{"pinned", true}});
              }),
              "Conversation not found");
    EXPECT_EQ(failure_of([&] {
                  replace_organization(db, id, {{"tags", texts(51)}});
              }),
              "Organization values are too long");
}

TEST_F(Conversations, MoveToAProjectAllOrNone) {
    const std::string a = chat(), b = chat(Json::object(), "house");
    const auto projects = [&] {
        return std::vector<std::string>{load_organization(db, a)->at("projectId"),
                                        load_organization(db, b)->at("projectId")};
    };
    assign_conversations(db, {a, b}, "garden");
    EXPECT_THAT(projects(), ElementsAre("garden", "garden"));
    EXPECT_EQ(failure_of([&] { assign_conversations(db, {a, "nowhere"}, "house"); }), database_failure);
    EXPECT_EQ(failure_of([&] { assign_conversations(db, {a}, "moon"); }), "Unknown destination project");
    EXPECT_EQ(failure_of([&] { assign_conversations(db, std::vector<std::string>(1001, a), ""); }),
              "Select at most 1000 conversations at once");
    EXPECT_THAT(projects(), ElementsAre("garden", "garden"));
    EXPECT_THAT(found({{"project", "garden"}}).size(), 2);
    assign_conversations(db, {a, b}, "");
    EXPECT_THAT(projects(), ElementsAre("", ""));
    EXPECT_THAT(found({{"project", "garden"}}), IsEmpty());
}

TEST_F(Conversations, ArePatchedAllOrNoneAndCanBeReverted) {
    const std::string a = chat(), b = chat(Json::object(), "house");
    const Json into_garden{{"projectId", "garden"}, {"archived", true}};
    const auto places = [&] {
        std::vector<std::string> places;
        for (const std::string& id : {a, b})
            places.push_back(load_organization(db, id)->at("projectId"));
        return places;
    };
    const Json undoing =
        patch_organizations(db, {{a, into_garden}, {b, into_garden}, {"deleted", into_garden}});
    EXPECT_THAT(places(), ElementsAre("garden", "garden"));
    EXPECT_THAT(found({{"project", "garden"}, {"archived", true}}).size(), 2);

    EXPECT_EQ(failure_of([&] {
                  patch_organizations(db, {{a, {{"projectId", "house"}}}, {b, {{"pinned", 1}}}});
              }),
              "Invalid conversation changes");
    EXPECT_EQ(failure_of([&] {
                  patch_organizations(db, {{"deleted", into_garden}});
              }),
              "Conversation not found");
    EXPECT_THAT(places(), ElementsAre("garden", "garden"));

    patch_organizations(db, undoing);
    EXPECT_THAT(places(), ElementsAre("", "house"));
    EXPECT_THAT(found({{"unfiled", true}}).size(), 1);
}

TEST_F(Conversations, AreDeletedWithMessagesAndTasksUnlessWorkRuns) {
    const std::string id = chat();
    append_message(db, id, "user", "unmistakable", nullptr);
    save_record(db, Table::tasks, {{"id", "own"}, {"conversationId", id}, {"status", "completed"}});
    save_record(db, Table::tasks,
                {{"id", "reader"}, {"contextConversationId", id}, {"status", "cancelling"}});
    save_record(db, Table::tasks, {{"id", "other"}, {"conversationId", chat()}, {"status", "running"}});
    save_record(db, Table::approvals, {{"id", "own"}});
    save_record(db, Table::agent_runs, {{"id", "own"}, {"prompt", "unmistakable"}});
    EXPECT_EQ(failure_of([&] { delete_conversation(db, id); }),
              "Stop or decide this chat's running work before deleting it");
    EXPECT_EQ(load_messages(db, id)["messages"].size(), 1);

    save_record(db, Table::tasks, {{"id", "reader"}, {"contextConversationId", id}, {"status", "failed"}});
    EXPECT_THAT(delete_conversation(db, id), ElementsAre("own", "reader"));
    EXPECT_FALSE(conversation_exists(db, id));
    EXPECT_EQ(load_record(db, Table::approvals, "own"), nullptr);
    EXPECT_EQ(load_record(db, Table::agent_runs, "own"), nullptr);
    EXPECT_EQ(load_records(db, Table::tasks).size(), 1);
    EXPECT_THAT(*find_text(db, "unmistakable"), IsEmpty());
    EXPECT_EQ(found(Json::object()).size(), 1);
    EXPECT_EQ(failure_of([&] { delete_conversation(db, id); }), "Conversation not found");
}

TEST_F(Conversations, AreDeletedWithTheirEndedTeams) {
    const std::string id = chat(), of_member = chat();
    append_message(db, id, "user", "Plan the garden", {{"teamRunId", "team-run:1"}});
    save_record(db, Table::tasks, {{"id", "t"}, {"conversationId", of_member}, {"status", "completed"}});
    Json team{{"id", "team-run:1"}, {"kind", "team-run"}, {"status", "running"}, {"taskIds", {"t"}}};
    save_record(db, Table::settings, team);
    EXPECT_EQ(failure_of([&] { delete_conversation(db, id); }),
              "Stop or decide this chat's running work before deleting it")
        << "a running team has no task between two stages";
    team["status"] = "completed";
    save_record(db, Table::settings, team);
    EXPECT_THAT(delete_conversation(db, id), ElementsAre("t"));
    EXPECT_FALSE(conversation_exists(db, of_member));
    EXPECT_FALSE(load_record(db, Table::settings, "team-run:1"));
}

TEST_F(Conversations, KeepRunsOfTheContinuingChatWhenDeleted) {
    const std::string imported = chat(), next = chat();
    save_record(db, Table::tasks,
                {{"id", "first"}, {"contextConversationId", imported}, {"conversationId", next}});
    EXPECT_THAT(delete_conversation(db, imported), IsEmpty());
    EXPECT_TRUE(load_record(db, Table::tasks, "first"));
    EXPECT_THAT(delete_conversation(db, next), ElementsAre("first"));
}

// The search index of a large workspace doesn't read the message again, and a copy may still have it whole.
TEST(DamagedMessages, AreReportedWhenTheirChatIsOpened) {
    TestWorkspace test;
    save_record(*test.lock(), Table::accounts, {{"id", "account"}});
    const std::string id = create_conversation(*test.lock(), "account", "", "");
    append_message(*test.lock(), id, "user", "first", nullptr);
    test.lock()->run("UPDATE messages SET payload='x'");
    EXPECT_THAT(list_unreadable(*test.lock()), IsEmpty());
    load_messages(*ReadConnection{*test.workspace}, id, true);
    EXPECT_THAT(list_unreadable(*test.lock()), ElementsAre("messages 1"));
}

TEST_F(Conversations, AreListedWithoutUnreadableOnes) {
    const std::string readable = chat();
    const std::string damaged = chat();
    append_message(db, readable, "user", "first", nullptr);
    const std::string lost = append_message(db, readable, "assistant", "second", nullptr);
    db.run("UPDATE conversations SET payload='x' WHERE id=?1", damaged);
    db.run("UPDATE messages SET payload='x' WHERE id=?1", lost);

    const auto list = [&](const Json& filters) {
        const Search search = read_search(filters);
        return list_conversations(find_conversations(db, search), search);
    };
    const Json listed = list(Json::object());
    EXPECT_EQ(listed["unreadable"], 1);
    ASSERT_EQ(listed["items"].size(), 1);
    EXPECT_EQ(listed["items"][0]["id"], readable);

    EXPECT_THROW(load_messages(db, readable), Failure);
    const Json messages = load_messages(db, readable, true)["messages"];
    ASSERT_EQ(messages.size(), 2);
    EXPECT_EQ(messages[0]["text"], "first");
    EXPECT_EQ(messages[1]["id"], lost);
    EXPECT_EQ(messages[1]["unreadable"], true);
    EXPECT_EQ(load_recent_messages(db, readable)["messages"].size(), 1) << "the chat can still be continued";
    EXPECT_EQ(export_conversation(db, readable)["conversations"][0]["messages"].size(), 1);

    // Without its organization, a chat can be read but not continued, since its project is unknown.
    patch_organization(db, readable, {{"pinned", true}});
    db.run("UPDATE organization SET payload='x' WHERE conversation_id=?1", readable);
    EXPECT_EQ(load_messages(db, readable, true)["messages"].size(), 2);
    EXPECT_THROW(load_recent_messages(db, readable), Failure);
    EXPECT_THROW(patch_organization(db, readable, {{"pinned", false}}), Failure);
    EXPECT_EQ(list_unreadable(db).size(), 3);
    delete_conversation(db, damaged);
    EXPECT_EQ(list(Json::object())["total"], 1);
}

}  // namespace
