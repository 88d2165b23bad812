#include "knowledge/documents.h"

#include <fmt/core.h>
#include <gmock/gmock.h>

#include "base/failure.h"
#include "base/text.h"
#include "knowledge/passages.h"
#include "store/records.h"
#include "store/test_workspace.h"

namespace {

using store::Table;
using testing::ElementsAre;
using testing::IsEmpty;

std::string repeat(std::size_t length, char c = 'x') {
    return std::string(length, c);
}

TEST(Passages, EndBetweenLinesAndSentences) {
    using Passages = std::vector<std::string>;
    const std::string sentence = repeat(499) + ".";
    const struct {
        std::string text;
        Passages passages;
    } cases[] = {
        {" \n\t\n", {}},
        {"one   \ttwo\r\n\n three ", {"one two\nthree"}},
        {repeat(500) + "\n" + repeat(600) + "\n" + repeat(300),
         {repeat(500) + "\n" + repeat(600), repeat(300)}},
        {repeat(600) + "\n" + repeat(600) + "\ny", {repeat(600) + "\n" + repeat(600), "y"}},
        {"short\n" + repeat(2500), {"short", repeat(1200), repeat(1200), repeat(100)}},
        {sentence + " " + sentence + " " + sentence + " End!\nnext",
         {sentence + " " + sentence, sentence + " End!\nnext"}},
    };
    for (const auto& [text, passages] : cases)
        EXPECT_EQ(knowledge::split_into_passages(text), passages) << text.substr(0, 20);
    std::string wide;
    for (int i = 0; i < 1300; ++i)
        wide += "ř";
    EXPECT_EQ(base::count_characters(knowledge::split_into_passages(wide).front()), 1200);
}

class Documents : public testing::Test {
  protected:
    Documents() { store::save_record(*db, Table::projects, {{"id", "p"}, {"name", "Garden"}}); }

    std::filesystem::path write(const std::string& name, std::string_view text) {
        base::write_file(test.folder.path / name, text);
        return test.folder.path / name;
    }
    std::string error_of(std::function<void()> work) {
        try {
            work();
        } catch (const Failure& failure) {
            return failure.what();
        }
        return "";
    }

    TestWorkspace test;
    store::Workspace::Guard db = test.lock();
};

TEST_F(Documents, AreAddedListedMovedAndDeleted) {
    store::save_record(*db, Table::attachments, {{"id", "other"}, {"kind", "picture"}});
    const Json document = knowledge::read_document(write(repeat(200, 'n') + ".md", "Růže\n"));
    const Json added = knowledge::save_document(*db, document, "p");
    const std::string id = added["id"];
    EXPECT_EQ(id.size(), 40);
    EXPECT_EQ(added["title"], repeat(160, 'n'));
    EXPECT_EQ(added["bytes"], 7);
    EXPECT_EQ(added["chars"], 5);
    EXPECT_EQ(added["passages"], 1);
    EXPECT_EQ(added["scope"], "project");
    EXPECT_EQ(knowledge::list_documents(*db), Json::array({added}));

    const Json shared = knowledge::move_document(*db, id, "");
    EXPECT_EQ(shared["scope"], "shared");
    EXPECT_EQ(shared["projectId"], "");
    EXPECT_EQ(error_of([&] { knowledge::move_document(*db, id, "gone"); }), "Unknown project");
    EXPECT_EQ(knowledge::list_documents(*db), Json::array({shared})) << "a rejected move changes nothing";

    EXPECT_EQ(error_of([&] { knowledge::delete_document(*db, "other"); }), "Document not found");
    knowledge::delete_document(*db, id);
    EXPECT_EQ(error_of([&] { knowledge::delete_document(*db, id); }), "Document not found");
    EXPECT_THAT(knowledge::list_documents(*db), IsEmpty());
}

TEST_F(Documents, AreDecodedFromTheirEncoding) {
    using namespace std::string_literals;
    const std::pair<const char*, std::string> files[] = {
        {"list.csv",
         "R\xF9\x9E"
         "e"s},
        {"page.html",
         "<p>R\xF9\x9E"
         "e</p>"s},
        {"saved.html",
         "<meta charset='iso-8859-2'><p>R\xF9\xBE"
         "e</p>"s},
        {"note.txt",
         "\xFF\xFER\0\x6F\x01~\x01"
         "e\0"s},
    };
    for (const auto& [name, bytes] : files)
        EXPECT_EQ(knowledge::read_document(write(name, bytes))["passages"], Json::array({"Růže"})) << name;
}

TEST_F(Documents, WithTheSameIdReplaceEachOther) {
    for (const char* const text : {"old", "new"})
        knowledge::save_document(*db, knowledge::make_document("from-export", "Notes", text), "p");
    EXPECT_EQ(knowledge::list_documents(*db).size(), 1);
    EXPECT_EQ(knowledge::preview_document(*db, "from-export")["text"], "new");
}

TEST_F(Documents, HaveAPreviewOfTheirBeginning) {
    const std::string passage = repeat(1200);
    const auto text_of = [&](std::size_t passages) {
        std::string text;
        for (std::size_t i = 0; i < passages; ++i)
            text += passage + "\n";
        knowledge::save_document(*db, knowledge::make_document("d", "D", text), "");
        return knowledge::preview_document(*db, "d")["text"].get<std::string>();
    };
    const std::string three = passage + "\n\n" + passage + "\n\n" + passage;
    EXPECT_EQ(text_of(0), "");
    EXPECT_EQ(text_of(3), three);
    EXPECT_EQ(text_of(5), three + "\n\n…");
}

}  // namespace
