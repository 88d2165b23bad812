#include "tools/history/history.h"

#include <gmock/gmock.h>
#include <thread>

#include "base/text.h"
#include "base/time.h"
#include "store/chats/messages.h"
#include "store/chats/organization.h"
#include "store/failure_of.h"
#include "store/records.h"
#include "store/test_workspace.h"
#include "tools/server_client.h"

namespace history {
namespace {

using store::Blob;
using testing::ElementsAre;

constexpr std::int64_t day = 86'400;
constexpr std::int64_t monday = 1'704'067'200;  // 2024-01-01

struct Message {
    Json time;
    Json text;
};

class History : public testing::Test {
  protected:
    History() {
        ::setenv("TZ", "UTC", 1);
        auto db = test.lock();
        save_record(*db, store::Table::projects, {{"id", "garden"}, {"name", "Garden"}});
        save_record(*db, store::Table::projects, {{"id", "house"}});
    }

    ~History() override { ::unsetenv("TZ"); }

    void add(const std::string& id, const std::vector<Message>& messages, const Json& organization = nullptr,
             Json header = Json::object()) {
        auto db = test.lock();
        header.update({{"title", "About " + id}, {"provider", "openai"}});
        db->run("INSERT INTO conversations VALUES(?1,'account','openai',?2)", id,
                Blob{store::seal_payload(header)});
        if (!organization.is_null()) save_organization(*db, id, organization);
        for (std::size_t i = 0; i < messages.size(); ++i) {
            const Json message{{"role", i % 2 ? "assistant" : "user"},
                               {"text", messages[i].text},
                               {"timestamp", messages[i].time}};
            db->run("INSERT INTO messages VALUES(?1,?2,?3,?4)", id + std::to_string(i), id, i,
                    Blob{store::seal_payload(message)});
        }
    }

    std::string answer(const Json& arguments, const Scope& scope = {"*", ""}) {
        return search(connections, scope, arguments);
    }
    Json results(const Json& arguments, const Scope& scope = {"*", ""}) {
        const std::string found = answer(arguments, scope);
        return found.starts_with("No matching") ? Json::array() : Json::parse(found)["results"];
    }
    std::string found(const Json& arguments, const Scope& scope = {"*", ""}) {
        std::vector<std::string> ids;
        for (const Json& hit : results(arguments, scope))
            ids.push_back(hit["id"]);
        return base::join(ids, " ");
    }

    TestWorkspace test;
    ConnectionPool connections{test.file()};
};

TEST_F(History, RanksTheBestMatchesFirst) {
    add("old", {{monday, "ALPHA"}});
    add("often", {{monday, "alpha"}, {monday, "alpha"}, {monday, "alpha"}});
    add("both", {{monday, "beta, Alpha"}});
    add("late", {{monday + day, "alphabet"}});
    add("new", {{monday, "alpha"}});
    add("accents", {{monday, "PŘÍLIŠ žluťoučký, 今天天气很好"}});
    add("none", {{monday, "gamma"}, {monday, 7}});
    const std::pair<const char*, const char*> cases[] = {
        {"alpha", "often late new both old"},
        {"What of ALPHA and beta?", "both often late new old"},
        {"alpha_beta", "both often late new old"},
        {"příliš", "accents"},
        {"天气", "accents"},
        {"世界", ""},
        {"nothing", ""},
        {"an of", "often none late accents new both old"},
    };
    for (const auto& [query, expected] : cases)
        EXPECT_EQ(found({{"query", query}}), expected) << query;
    EXPECT_EQ(found({{"query", "alpha"}, {"limit", 0u}}), "often");
    EXPECT_EQ(found({{"query", "alpha"}, {"limit", "2"}}), "often late new both old");
    EXPECT_EQ(answer({{"query", "nothing"}}),
              "No matching conversations in the history you can see. Try other words or a wider date range.");
}

TEST_F(History, HidesPrivateAnswers) {
    add("letters", {{monday, "What does Petr write?"}});
    store::append_message(*test.lock(), "letters", "assistant", "The door opens with 4711",
                          {{"onlyFor", "ada"}});
    EXPECT_EQ(found({{"query", "Petr"}}), "letters");
    EXPECT_EQ(found({{"query", "4711"}}), "");
    const std::string read = connections.with_one([&](store::Connection& db) {
        return read_conversation(db, {"*", ""}, {{"id", "letters"}});
    });
    EXPECT_THAT(read, testing::HasSubstr("(private; it stands in its chat)"));
    EXPECT_THAT(read, testing::Not(testing::HasSubstr("4711")));
}

TEST_F(History, FiltersByDate) {
    add("before", {{monday - 1, "x"}});
    add("first", {{(monday + 5) * 1000, "x"}});
    add("last", {{"2024-01-02T23:59:59.5+00:00", "x"}});
    add("after", {{monday + 2 * day, "x"}});
    add("timeless", {{nullptr, "x"}});
    EXPECT_EQ(found({{"from", "2024-01-01"}, {"to", "2024-01-02"}}), "last first");
    EXPECT_EQ(found({{"from", "2024-01-02"}}), "after last");
    EXPECT_EQ(found({{"from", "2024-13-01"}, {"to", "2023-12-31"}}), "before timeless");
}

TEST_F(History, UsesTheUsersTimeZoneForDates) {
    ::setenv("TZ", "America/New_York", 1);
    add("sunday", {{monday + 3600, "x"}});
    add("monday", {{monday + day + 3600, "x"}});
    const Json found = results({{"from", "2024-01-01"}, {"to", "2024-01-01"}});
    ASSERT_EQ(found.size(), 1);
    EXPECT_EQ(found[0]["id"], "monday");
    EXPECT_EQ(found[0]["dates"], "2024-01-01 – 2024-01-01");
}

TEST_F(History, HidesConversationsOutsideTheScope) {
    const std::vector<Message> messages{{monday, "word"}};
    add("free", messages);
    add("garden", messages, {{"projectId", "garden"}});
    add("house", messages, {{"projectId", "house"}});
    add("archived", messages, {{"archived", true}});
    add("team", messages, nullptr, {{"teamInternal", true}});
    EXPECT_EQ(found({{"query", "word"}}), "house garden free");
    EXPECT_EQ(found({{"query", "word"}}, {"garden", ""}), "garden");
    EXPECT_EQ(found({{"query", "word"}}, {"", ""}), "free");
    EXPECT_EQ(found({{"query", "word"}}, {"*", "garden"}), "house free");

    const auto read = [&](const Json& id, const Scope& scope) {
        return failure_of([&] {
            read_conversation(*store::open_read_only(test.file()), scope, {{"id", id}});
        });
    };
    const std::string hidden = "That conversation is not in the history you can see.";
    EXPECT_EQ(read("garden", {"*", "garden"}), "");
    EXPECT_EQ(read("garden", {"house", ""}), hidden);
    EXPECT_EQ(read("archived", {"*", ""}), hidden);
    EXPECT_EQ(read("team", {"*", ""}), hidden);
    EXPECT_EQ(read("missing", {"*", ""}), hidden);
    EXPECT_EQ(read(7, {"*", ""}), "Give the conversation id from search_history");
}

TEST_F(History, ShowsSnippetsOfTheBestAndLatestMatches) {
    const std::string before(200, 'x');
    add("chat",
        {{monday, "hello"},
         {monday + day, before + " \n\t word " + std::string(400, 'y')},
         {monday + 3 * day, "the last word"},
         {monday + 4 * day, "bye"}},
        {{"projectId", "garden"}, {"title", "Own title"}});
    add("short", {{monday, "word"}}, {{"projectId", "house"}});
    EXPECT_EQ(results({{"query", "word"}}),
              (Json{{{"id", "chat"},
                     {"title", "Own title"},
                     {"project", "Garden"},
                     {"source", "openai"},
                     {"dates", "2024-01-02 – 2024-01-04"},
                     {"messages", 4},
                     {"snippet", std::string(116, 'x') + " word " + std::string(195, 'y')},
                     {"latest", {{"date", "2024-01-04"}, {"offset", 2}, {"snippet", "the last word"}}}},
                    {{"id", "short"},
                     {"title", "About short"},
                     {"project", "house"},
                     {"source", "openai"},
                     {"dates", "2024-01-01 – 2024-01-01"},
                     {"messages", 1},
                     {"snippet", "word"}}}));
}

TEST_F(History, ConversationsAreReadInPages) {
    std::vector<Message> messages;
    for (int i = 0; i < 95; ++i)
        messages.push_back({monday, std::to_string(i)});
    messages[94].text = std::string(3'999, 'x') + "žlutý";
    add("long", messages);
    add("empty", {});
    const auto read = [&](const char* id, const Json& offset) {
        return Json::parse(read_conversation(*store::open_read_only(test.file()), {"*", ""},
                                             {{"id", id}, {"offset", offset}}));
    };
    struct Page {
        const char* id;
        Json offset;
        std::string shown;
        Json next;
    };
    const Page pages[] = {{"long", nullptr, "1–40 of 95", 40},   {"long", 40u, "41–80 of 95", 80},
                          {"long", 80u, "81–95 of 95", nullptr}, {"long", 200u, "0 of 95", nullptr},
                          {"long", -1, "1–40 of 95", 40},        {"empty", 0u, "0 of 0", nullptr}};
    for (const Page& page : pages) {
        const Json answer = read(page.id, page.offset);
        EXPECT_EQ(answer["shown"], page.shown);
        EXPECT_EQ(answer["nextOffset"], page.next);
    }
    const Json last = read("long", 93u);
    EXPECT_EQ(last["title"], "About long");
    EXPECT_EQ(last["messages"],
              (Json{{{"date", "2024-01-01"}, {"role", "assistant"}, {"text", "93"}},
                    {{"date", "2024-01-01"}, {"role", "user"}, {"text", std::string(3'999, 'x') + "ž"}}}));
}

TEST_F(History, WorksWithTheOfficialMcpClient) {
    add("chat", {{monday, "word"}});
    const Json texts = call_with_official_client(
        {"--history-mcp", test.file(), "*"},
        {{"search_history", {{"query", "word"}}}, {"read_conversation", {{"id", "chat"}}}});
    ASSERT_TRUE(texts.is_object()) << texts;
    EXPECT_EQ(texts["search_history"], answer({{"query", "word"}}));
    EXPECT_EQ(Json::parse(std::string{texts["read_conversation"]})["shown"], "1–1 of 1");
}

// The app writes while tool servers of several runs read.
TEST_F(History, CanBeReadWhileTheAppWrites) {
    add("chat", {{monday, "word"}});
    const std::vector<std::string> mode{"--history-mcp", test.file(), "*"};
    std::vector<std::jthread> agents;
    for (int i = 0; i < 3; ++i) {
        agents.emplace_back([&] {
            const std::vector<ToolCall> calls(30, {"search_history", {{"query", "word"}}});
            for (const ToolAnswer& answer : call_tools(mode, calls))
                EXPECT_TRUE(!answer.is_error && answer.text.find("\"chat\"") != std::string::npos) << answer;
        });
    }
    for (int i = 0; i < 300; ++i)
        append_message(*test.lock(), "chat", "user", "word", {});
    agents.clear();
    test.workspace.reset();  // the app has ended, an agent still works
    EXPECT_FALSE(call_tools(mode, {{"search_history", {{"query", "word"}}}}).at(0).is_error);
    const platform::Outcome outcome =
        platform::run_program({.arguments = {platform::executable_path().parent_path() / "tavrel",
                                             "--history-mcp", "/missing", "*"}});
    EXPECT_EQ(outcome.errors, std::string{store::database_failure} + "\n");
}

}  // namespace
}  // namespace history
