// The home of a user who has worked with Claude Code and Codex.
#include "skills/user_setup.h"

#include <gmock/gmock.h>

#include "providers/home.h"

using namespace testing;

namespace {

class UserSetup : public Home {
  protected:
    void put_skill(const std::string& folder, const std::string& lines) {
        put(folder + "/SKILL.md", 0600, "---\n" + lines + "\n---\nbody");
    }
    static std::vector<std::string> names(const Json& list) {
        std::vector<std::string> all;
        for (const Json& one : list)
            all.push_back(one["name"]);
        return all;
    }
};

TEST_F(UserSetup, ListsSkillsPluginsAndServers) {
    put_skill(".agents/skills/brand", "name: brand\ndescription: >\n  Colours\n  and tone");
    std::filesystem::create_directories(home_ / ".claude/skills");
    link(".claude/skills/brand", ".agents/skills/brand");
    put_skill(".claude/skills/unnamed", "Name: no\ndescription: \"quoted\"");
    put(".claude/skills/empty/SKILL.md", 0600, "no skill");
    put(".codex/config.toml", 0600, "[mcp_servers.memory]\ncommand = \"npx\"\n");
    put(".claude.json", 0600,
        R"({"mcpServers":{"files":{"command":"f","env":{"T":"1"}},"web":{"url":"x"}}})");

    const Json all = skills::list_user_setup();
    EXPECT_THAT(names(all["claude"]["skills"]), ElementsAre("brand", "unnamed"));
    EXPECT_EQ(all["claude"]["skills"][0], all["agents"]["skills"][0]);
    EXPECT_EQ(all["agents"]["skills"][0]["description"], "Colours and tone");
    EXPECT_EQ(all["claude"]["skills"][1]["description"], "quoted");
    EXPECT_THAT(all["codex"]["connectors"], ElementsAre("memory"));
    EXPECT_THAT(names(skills::user_tool_servers()), ElementsAre("files", "memory"));
}

TEST_F(UserSetup, AssignsSkillsToTheirPlugins) {
    for (const char* const skill : {"letters", "budget"})
        put_skill("shared/skills/" + std::string{skill}, "name: " + std::string{skill});
    put_skill("outside", "name: outside");
    const auto plugin = [&](const Json& skills) {
        return Json::array(
            {{{"installPath", (home_ / "missing").string()}},
             {{"installPath", (home_ / "shared").string()}, {"entryDeclarations", {{"skills", skills}}}}});
    };
    put(".claude/settings.json", 0600, R"({"enabledPlugins":{"writing@mine":true,"numbers@mine":"true"}})");
    put(".claude/plugins/installed_plugins.json", 0600,
        base::serialize_json({{"plugins",
                               {{"writing@mine", plugin({"./skills/letters", "../outside"})},
                                {"numbers@mine", plugin({"./skills/budget"})},
                                {"gone", Json::array({{{"installPath", "/no"}}})}}}}));

    const Json plugins = skills::list_user_setup()["claude"]["plugins"];
    EXPECT_THAT(names(plugins), ElementsAre("numbers", "writing"));
    EXPECT_THAT(names(plugins[0]["skills"]), ElementsAre("budget"));
    EXPECT_THAT(names(plugins[1]["skills"]), ElementsAre("letters"));
    EXPECT_FALSE(plugins[0]["enabled"]);
    EXPECT_TRUE(plugins[1]["enabled"]);
}

}  // namespace
