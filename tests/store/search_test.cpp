#include <gmock/gmock.h>

#include "../wait_until.h"
#include "store/chats/conversations.h"
#include "store/chats/messages.h"
#include "store/chats/search_indexer.h"
#include "store/records.h"
#include "test_workspace.h"

using namespace store;
using testing::ElementsAre;
using testing::UnorderedElementsAre;

namespace {

std::vector<std::string> found(TestWorkspace& test, const char* query) {
    return find_text(*test.lock(), query).value();
}

void wait_for_index(TestWorkspace& test) {
    wait_until([&] { return index_state(*test.lock()) != IndexState::building; }, "the end of the indexing");
}

TEST(Search, FindsByPrefixesOfAllWords) {
    TestWorkspace test;
    {
        auto db = test.lock();
        index_text(*db, "tasks", "tasks:1", "Research and Development of Crème, see report-2024.pdf");
        index_text(*db, "tasks", "tasks:2", "Other research");
    }
    EXPECT_THAT(found(test, " rese  DEV "), ElementsAre("tasks:1"));
    EXPECT_THAT(found(test, "Research & Development"), ElementsAre("tasks:1"));
    EXPECT_THAT(found(test, "creme"), ElementsAre("tasks:1"));
    EXPECT_THAT(found(test, "\"report-2024\""), ElementsAre("tasks:1"));
    EXPECT_THAT(found(test, "report-2023"), ElementsAre());
    EXPECT_THAT(found(test, "r"), UnorderedElementsAre("tasks:1", "tasks:2"));
    EXPECT_THAT(found(test, "& \""), ElementsAre());
    EXPECT_FALSE(find_text(*test.lock(), " \t "));
    EXPECT_THAT(found(test, "research a b c d e f g h i j k l m n o"), ElementsAre());
    EXPECT_THAT(found(test, "of of of of of of of of of of of of of of of missing"), ElementsAre("tasks:1"));

    index_text(*test.lock(), "tasks", "tasks:1", "Changed");
    EXPECT_THAT(found(test, "research"), ElementsAre("tasks:2"));
    remove_text(*test.lock(), "tasks", "tasks:1");
    EXPECT_THAT(found(test, "changed"), ElementsAre());
    {
        auto db = test.lock();
        const Savepoint undone{*db, "test"};
        index_text(*db, "tasks", "tasks:2", "Undone");
    }
    EXPECT_THAT(found(test, "research"), ElementsAre("tasks:2"));
    EXPECT_THAT(found(test, "undone"), ElementsAre());
}

// SQLite refuses every write once the index has 2000 segments.
TEST(Search, IndexHasFewSegmentsWithLongTexts) {
    TestWorkspace test;
    const auto db = test.lock();
    for (int i = 0; i < 300; ++i) {
        std::string text;
        for (int word = 0; word < 1500; ++word)
            text += std::to_string((i * 7 + word * word) % 30'011) + "th ";
        index_text(*db, "tasks", std::to_string(i), text);
    }
    Rows parts = db->query("SELECT count(DISTINCT segid) FROM search.words_idx");
    ASSERT_TRUE(parts.next());
    EXPECT_LT(parts.integer(0), 50);
}

TEST(Search, FindsWordsInEveryScript) {
    TestWorkspace test;
    const auto db = test.lock();
    const std::pair<const char*, std::vector<const char*>> texts[] = {
        {"今天天气很好，我们去公园。", {"今天", "天气", "公园", "我们 天气"}},
        {"GPT模型の使い方をカタカナで", {"gpt", "模型", "使い方", "カタカナ"}},
        {"สวัสดีครับผมชื่อทาวเรล", {"สวัสดี", "ชื่อ", "ทาว"}},
        {"សួស្តីពិភពលោក", {"ពិភព"}},
        {"हिन्दी में लिखा गया पाठ", {"हिन्दी", "लिखा"}},
        {"مرحبا بالعالم الجميل", {"الجم"}},
        {"شكرًا يا أحمد", {"شكرا", "شكرًا", "احمد"}},
        {"Привет, Мир", {"мир"}},
        {"Мой йогурт", {"иогурт", "йогурт"}},
        {"Ο Πλάτων", {"πλατ", "Πλάτων"}},
        {"안녕하세요 세계", {"안녕", "세계"}},
        {"Die Straße nach Łódź", {"strasse", "Straße", "lodz", "łódź"}},
        {"party 🎉 time", {"party 🎉", "tim"}},
    };
    for (const auto& [text, queries] : texts) {
        index_text(*db, "memory", text, text);
        for (const char* const query : queries)
            EXPECT_THAT(find_text(*db, query).value(), ElementsAre(text)) << query;
    }
    EXPECT_THAT(find_text(*db, "气天").value(), ElementsAre());
    EXPECT_THAT(find_text(*db, std::string_view{"mi\0r", 4}).value(), ElementsAre());
    remove_text(*db, "memory", texts[0].first);
    EXPECT_THAT(find_text(*db, "天气").value(), ElementsAre());
}

TEST(Search, IndexIsFilledInTheBackgroundAfterAStart) {
    TestWorkspace test;
    std::string chat;
    {
        auto db = test.lock();
        save_record(*db, Table::tasks, {{"id", "1"}, {"prompt", "weather"}});
        save_record(*db, Table::memory, {{"id", "2"}, {"text", "umbrella"}});
        save_record(*db, Table::accounts, {{"id", "account"}, {"provider", "openai"}});
        chat = create_conversation(*db, "account", "", "");
        Savepoint savepoint{*db, "messages"};
        for (int i = 0; i < 2500; ++i)
            append_message(*db, chat, "user", "message " + std::to_string(i), {});
        savepoint.release();
    }
    test.reopen();
    EXPECT_EQ(index_state(*test.lock()), IndexState::building);
    EXPECT_THAT(found(test, "weather"), ElementsAre());
    // A record that is written meanwhile is newer than what the index thread has read.
    save_record(*test.lock(), Table::tasks, {{"id", "1"}, {"prompt", "sunshine"}});
    {
        const SearchIndexer indexer{*test.workspace};
        wait_for_index(test);
        EXPECT_THAT(found(test, "weather"), ElementsAre());
        EXPECT_THAT(found(test, "sunshine"), ElementsAre("tasks:1"));
        EXPECT_THAT(found(test, "umbrella"), ElementsAre("memory:2"));
        EXPECT_THAT(found(test, "2499"), ElementsAre(chat));

        {
            auto db = test.lock();
            remove_conversation_text(*db, chat);
            EXPECT_THAT(find_text(*db, "2499").value(), ElementsAre());
            index_all_later(*db);
            EXPECT_EQ(index_state(*db), IndexState::building);
        }
        wait_for_index(test);
        EXPECT_THAT(found(test, "2499"), ElementsAre(chat));
    }
}

TEST(Search, IndexResumesWithTheNextImportAfterAFailure) {
    TestWorkspace test;
    save_record(*test.lock(), Table::memory, {{"id", "1"}, {"text", "umbrella"}});
    test.reopen();
    test.lock()->run_script("ALTER TABLE memory RENAME TO away");
    const SearchIndexer indexer{*test.workspace};
    wait_for_index(test);
    EXPECT_EQ(index_state(*test.lock()), IndexState::failed);
    {
        const auto db = test.lock();
        db->run_script("ALTER TABLE away RENAME TO memory");
        index_messages_later(*db, 1, 1);
    }
    wait_for_index(test);
    EXPECT_EQ(index_state(*test.lock()), IndexState::complete);
    EXPECT_THAT(found(test, "umbrella"), ElementsAre("memory:1"));
}

TEST(Search, IndexReportsUnreadableRecords) {
    TestWorkspace test;
    save_record(*test.lock(), Table::agents, {{"id", "1"}, {"name", "Ada"}});
    test.lock()->run("INSERT INTO agents VALUES('2',?1)", Blob{"not sealed"});
    test.reopen();
    const SearchIndexer indexer{*test.workspace};
    wait_for_index(test);
    EXPECT_EQ(index_state(*test.lock()), IndexState::failed);
    EXPECT_THAT(found(test, "ada"), ElementsAre("agents:1"));
}

}  // namespace
