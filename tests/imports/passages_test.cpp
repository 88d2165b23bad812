#include "imports/importing_user.h"
#include "memory/imported_history.h"
#include "store/chats/search_indexer.h"

using namespace testing;

namespace {

TEST(ImportedHistory, FindsRelevantPassagesOfTheProject) {
    ImportingUser ann;
    for (const char* const id : {"shop", "home"})
        save_record(*ann.lock(), store::Table::projects, {{"id", id}});
    ann.import(ann.file("shop.json", R"([{"id":"a","title":"Prices","messages":[
        {"role":"user","text":"How much is a tulip?"},{"role":"assistant","text":"A tulip\n costs   20 crowns."},
        {"role":"assistant","text":"A tulip costs 20 crowns."},{"role":"user","text":"Thanks"},
        {"role":"assistant","text":"Petr pays 15 for a tulip","source_metadata":{"onlyFor":"its chat"}}]}])"),
               "openai", "shop");
    ann.import(ann.file("home.json", R"([{"id":"b","messages":[{"text":"The tulip at home"}]}])"), "openai",
               "home");
    store::SearchIndexer indexer{*ann.workspace};
    ann.lock()->wake_indexer();
    wait_until([&] { return index_state(*ann.lock()) == store::IndexState::complete; }, "the index");

    const auto found = [&](const char* project, const char* request, const std::string& conversation = "") {
        return memory::imported_history(*ann.lock(), project, request, conversation);
    };
    const memory::HistorySection passages = found("shop", "What do TULIPS and the tulip cost?");
    EXPECT_EQ(passages.count, 2);
    EXPECT_THAT(passages.section,
                StartsWith("\nRelevant passages from this project's imported chat history"));
    EXPECT_THAT(passages.section, HasSubstr("\n- [Prices] A tulip costs 20 crowns."));
    EXPECT_THAT(passages.section, Not(HasSubstr("at home")));
    EXPECT_EQ(found("shop", "Petr").count, 0) << "private messages stay private after an export";
    EXPECT_EQ(found("shop", "How do I do it").count, 0);
    EXPECT_EQ(found("", "tulip").count, 0);
    const std::string prices = ann.chats().at("Prices")["header"]["id"];
    EXPECT_EQ(found("shop", "tulip", prices).count, 0);
    patch_organization(*ann.lock(), prices, {{"archived", true}});
    EXPECT_EQ(found("shop", "tulip").count, 0);
}

}  // namespace
