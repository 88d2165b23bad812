#include "attachments/prompt_section.h"

#include <gmock/gmock.h>

#include "base/files.h"
#include "store/test_workspace.h"

namespace attachments {
namespace {

using testing::AllOf;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

struct PromptSection : testing::Test {
    std::string section(const std::vector<std::pair<std::string, std::string>>& files,
                        bool has_commands = false) {
        std::vector<ListedFile> listed;
        for (const auto& [name, content] : files) {
            base::write_file(folder.path / name, content);
            listed.push_back({name});
        }
        return prompt_section(folder.path, listed, "The user attached files to this conversation", " Extra.",
                              has_commands);
    }
    TestFolder folder;
};

const std::string all_below = " Their full text is below,";
const std::string some_below = " The full text of the smaller ones is below, so";
const std::string none_below = " Read them with the tools list_attachments";

TEST_F(PromptSection, IncludesShortTexts) {
    EXPECT_EQ(section({}), "");
    EXPECT_THAT(section({{"notes.txt", "one\ntwo \n\n"}}),
                AllOf(StartsWith("\nThe user attached files to this conversation: notes.txt." + all_below),
                      EndsWith("under the same name. Extra.\n--- notes.txt ---\none\ntwo")));
    EXPECT_THAT(section({{"page.html", "<p>Hi</p>"}}), EndsWith("\n<p>Hi</p>"));

    const std::string nine(9'000, 'a');
    const std::string seven(7'000, 'b');
    EXPECT_THAT(section({{"b.txt", seven}, {"a.txt", nine}}),
                AllOf(HasSubstr(": a.txt, b.txt." + some_below), EndsWith("\n--- a.txt ---\n" + nine)));
    EXPECT_THAT(section({{"blank.txt", " \n"}, {"photo.jpg", "x"}, {"data.bin", std::string(9, '\0')}}),
                AllOf(HasSubstr(none_below), Not(HasSubstr("---"))));
}

TEST_F(PromptSection, ListsPathsForAgentsWithCommands) {
    const std::string path = folder.path;
    EXPECT_THAT(
        section({{"sales.csv", "1"}, {"notes.txt", "text"}, {"photo.jpg", "x"}, {"scan.pdf", "x"}}, true),
        AllOf(HasSubstr(": notes.txt, photo.jpg, sales.csv, scan.pdf. The full text of the smaller ones is "
                        "below; do not read those again."),
              HasSubstr("copies for this chat: " + path + "/sales.csv. Work on them"),
              HasSubstr("read_attachment. Read PDF, Word and spreadsheet files and look at pictures with "
                        "read_attachment. Never say you cannot see them. The content"),
              EndsWith("\n--- notes.txt ---\ntext")));
    EXPECT_THAT(section({{"photo.jpg", "x"}}, true), HasSubstr(none_below));
}

TEST_F(PromptSection, ListsAtMostTwentyFiles) {
    std::vector<std::pair<std::string, std::string>> files;
    for (char name = 'a'; name < 'a' + 21; ++name)
        files.emplace_back(std::string(1, name), "x");
    EXPECT_THAT(section(files), AllOf(HasSubstr(", s, t and more." + some_below), EndsWith("--- t ---\nx")));
}

}  // namespace
}  // namespace attachments
