#include "flows/story.h"

using namespace testing;

namespace {

class Knowledge : public Story {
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

TEST_F(Knowledge, AnAgentIsToldThePassageOfADocumentThatWasAddedDuringItsChat) {
    const std::string chat = chat_with("ada", {{"projectId", "garden"}});
    claude_does("keep session\n" + says("Hello"));
    end_of(write(chat, "ada", "Hello"));
    const std::string file = pdf("tools.pdf", "The green wheelbarrow costs 840 crowns");
    const Json document = ask("addDocument", {{"path", file}, {"projectId", "garden"}});
    EXPECT_EQ(document["title"], "tools.pdf");

    const char* const question = "What does the wheelbarrow cost?";
    const char* const passage = "- [tools.pdf, part 1] The green wheelbarrow costs 840 crowns";
    EXPECT_TRUE(base::flag(end_of(write(chat, "ada", question)), "resumedSession"));
    EXPECT_THAT(last_request(), HasSubstr(passage));

    const std::string elsewhere = chat_with("ben", {{"projectId", "kitchen"}});
    end_of(write(elsewhere, "ben", question));
    EXPECT_THAT(last_request(), Not(HasSubstr("840 crowns")));
    ask("moveDocument", {{"id", document["id"]}, {"projectId", ""}});
    end_of(write(elsewhere, "ben", "And now, what does the wheelbarrow cost?"));
    EXPECT_THAT(last_request(), HasSubstr(passage));

    ask("deleteDocument", {{"id", document["id"]}});
    EXPECT_EQ(ask("documents"), Json::array());
}

TEST_F(Knowledge, WhatAnAgentRemembersIsSeenAndForgotten) {
    const std::string chat = chat_with("ada", {{"projectId", "garden"}});
    claude_does(says("The red tulips bloom first"));
    end_of(write(chat, "ada", "Which tulips bloom first?"));
    const Json remembered = ask("remembered", {{"projectId", "garden"}});
    ASSERT_EQ(remembered.size(), 1);
    EXPECT_THAT(remembered[0]["text"].get<std::string>(), HasSubstr("The red tulips bloom first"));
    EXPECT_EQ(remembered[0]["conversationId"], chat);
    EXPECT_EQ(ask("remembered"), Json::array()) << "it belongs to its project";
    ask("deleteMemory", {{"id", remembered[0]["id"]}});
    EXPECT_EQ(ask("remembered", {{"projectId", "garden"}}), Json::array());
}

}  // namespace
