// The tool server tavrel_skills, called as agents call it.
#include <gmock/gmock.h>

#include "base/files.h"
#include "store/test_workspace.h"
#include "tools/server_client.h"

using namespace testing;

namespace {

TEST(SkillServers, ServeTheLibraryByName) {
    const auto read = [](const Json& arguments) {
        return ask_server({"--tavrel-skills-mcp"},
                          {{{"id", 1},
                            {"method", "tools/call"},
                            {"params", {{"name", "read_skill"}, {"arguments", arguments}}}}})
            .at(0);
    };
    const Json skill = read({{"name", "bug-fix"}});
    EXPECT_THAT(skill["content"][0]["text"].get<std::string>(), StartsWith("---\nname: bug-fix\n"));
    EXPECT_FALSE(skill.contains("isError"));
    for (const Json& wrong : {Json{{"name", "Bug-Fix"}}, Json{{"name", "bug-fix"}, {"more", 1}}, Json()}) {
        EXPECT_EQ(read(wrong)["content"][0]["text"], "Choose exactly one listed skill name.");
        EXPECT_TRUE(read(wrong)["isError"]);
    }
}

TEST(SkillServers, ServeReviewedReferencesByTheirExactPath) {
    const TestFolder folder;
    base::write_file(folder.path / "resources.json", R"({"a/b.md":"text","../c.md":"out","n":1})");
    const std::vector<std::string> mode{"--reviewed-skill-reader", folder.path.string()};
    const ToolAnswer none{"Unavailable: choose an exact reviewed resource path", true};
    EXPECT_THAT(call_tools(mode, {{"read_reference", {{"path", "a/b.md"}}},
                                  {"read_reference", {{"path", "./a/b.md"}}},
                                  {"read_reference", {{"path", "A/b.md"}}},
                                  {"read_reference", {{"path", "../c.md"}}},
                                  {"read_reference", {{"path", "n"}}}}),
                ElementsAre(ToolAnswer{"text", false}, none, none, none, none));
}

}  // namespace
