#include "flows/end_to_end.h"

using namespace testing;

namespace {

class Knowledge : public EndToEndTest {
  protected:
    Knowledge() {
        open_tavrel();
        connect_claude();
        save("projects", {{"id", "garden"}, {"name", "Garden"}});
        save("projects", {{"id", "kitchen"}, {"name", "Kitchen"}});
    }
    std::string pdf(const std::string& name, const std::string& line) {
        base::write_file(home.path / name,
                         "%PDF-1.4\n1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj\n"
                         "2 0 obj<</Type/Pages/Kids[3 0 R]/Count 1>>endobj\n"
                         "3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 600 200]/Contents 4 0 R"
                         "/Resources<</Font<</F 5 0 R>>>>>>endobj\n4 0 obj<</Length " +
                             std::to_string(line.size() + 33) + ">>stream\nBT /F 12 Tf 20 100 Td (" + line +
                             ") Tj ET  \nendstream endobj\n"
                             "5 0 obj<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>endobj\ntrailer<</Root 1 "
                             "0 R>>\n%%EOF");
        return home.path / name;
    }
};

TEST_F(Knowledge, NewDocumentsAreUsedInRunningChats) {
    const std::string chat = chat_with("ada", {{"projectId", "garden"}});
    script_claude("keep session\n" + answer_with("Hello"));
    wait_for_end(send_message(chat, "ada", "Hello"));
    const std::string file = pdf("tools.pdf", "The green wheelbarrow costs 840 crowns");
    const Json document = call_workspace("addDocument", {{"path", file}, {"projectId", "garden"}});
    EXPECT_EQ(document["title"], "tools.pdf");

    const char* const question = "What does the wheelbarrow cost?";
    const char* const passage = "- [tools.pdf, part 1] The green wheelbarrow costs 840 crowns";
    EXPECT_TRUE(base::flag(wait_for_end(send_message(chat, "ada", question)), "resumedSession"));
    EXPECT_THAT(last_request(), HasSubstr(passage));

    const std::string elsewhere = chat_with("ben", {{"projectId", "kitchen"}});
    wait_for_end(send_message(elsewhere, "ben", question));
    EXPECT_THAT(last_request(), Not(HasSubstr("840 crowns")));
    call_workspace("moveDocument", {{"id", document["id"]}, {"projectId", ""}});
    wait_for_end(send_message(elsewhere, "ben", "And now, what does the wheelbarrow cost?"));
    EXPECT_THAT(last_request(), HasSubstr(passage));

    call_workspace("deleteDocument", {{"id", document["id"]}});
    EXPECT_EQ(call_workspace("documents"), Json::array());
}

TEST_F(Knowledge, RememberedNotesCanBeListedAndDeleted) {
    const std::string chat = chat_with("ada", {{"projectId", "garden"}});
    script_claude(answer_with("The red tulips bloom first"));
    wait_for_end(send_message(chat, "ada", "Which tulips bloom first?"));
    const Json remembered = call_workspace("remembered", {{"projectId", "garden"}});
    ASSERT_EQ(remembered.size(), 1);
    EXPECT_THAT(remembered[0]["text"].get<std::string>(), HasSubstr("The red tulips bloom first"));
    EXPECT_EQ(remembered[0]["conversationId"], chat);
    EXPECT_EQ(call_workspace("remembered"), Json::array()) << "the note belongs to a project";
    call_workspace("deleteMemory", {{"id", remembered[0]["id"]}});
    EXPECT_EQ(call_workspace("remembered", {{"projectId", "garden"}}), Json::array());
}

}  // namespace
