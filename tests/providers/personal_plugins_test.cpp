#include <gmock/gmock.h>

#include "base/json_file.h"
#include "home.h"
#include "providers/claude/plugins.h"
#include "providers/codex/setup.h"
#include "providers/plugin_notes.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

using PersonalPlugins = Home;

TEST_F(PersonalPlugins, OfClaudeCodeIncludeOnlyInstalledAndEnabledOnes) {
    put("pdf/.claude-plugin/plugin.json");
    std::filesystem::create_directories(home_ / "shared");
    std::filesystem::create_directories(home_ / "off");
    put(".claude/settings.json", 0600,
        R"({"enabledPlugins":{"pdf@market":true,"one-of-many@market":true,"off@market":false,"gone@market":true,"never":true}})");
    const auto at = [&](const char* name) { return Json{{"installPath", (home_ / name).string()}}; };
    put(".claude/plugins/installed_plugins.json", 0600,
        base::serialize_json({{"plugins",
                               {{"pdf@market", {at("missing"), at("pdf")}},
                                {"one-of-many@market", {at("shared")}},
                                {"off@market", {at("off")}},
                                {"gone@market", {at("missing")}}}}}));

    const providers::ClaudePlugins all = providers::read_claude_plugins();
    EXPECT_THAT(all.names, ElementsAre("one-of-many@market", "pdf@market"));
    EXPECT_THAT(all.folders, ElementsAre(home_ / "pdf"));
    EXPECT_EQ(all.settings, Json({{"enabledPlugins", {{"one-of-many@market", true}, {"pdf@market", true}}},
                                  {"disableAllHooks", true}}));

    const auto none = providers::read_claude_plugins(std::vector<std::string>{});
    EXPECT_EQ(none.settings, Json({{"enabledPlugins", Json::object()}, {"disableAllHooks", true}}));
    EXPECT_THAT(none.folders, IsEmpty());
}

// Claude Code would let an agent use the tools that a skill allows without asking.
TEST_F(PersonalPlugins, LoseTheirToolPermissionsWhenApprovalIsRequired) {
    namespace fs = std::filesystem;
    put("own/a/SKILL.md", 0600,
        "---\nname: a\n\"allowed-tools\":\n- Bash\ndisallowed-tools: Read\n---\nallowed-tools: a text\n");
    put("own/a/run.sh", 0700, "#!/bin/sh\n");
    put("own/b/SKILL.md", 0600, "allowed-tools: a text\n");
    link("kit/skills", "own");
    put("kit/commands/c.md", 0600, "\xEF\xBB\xBF---\nallowed-tools: Bash\n---\n");
    put("kit/commands/d.md", 0600, "---\ndescription: d\n---\n");
    put("kit/commands/git/e.md", 0600, "---\ndescription: e\n---\n");
    put("kit/more/f.md", 0600, "---\ndescription: f\n---\n");
    put("kit/extra/g/SKILL.md", 0600, "---\ndescription: g\n---\n");
    put("kit/.claude-plugin/plugin.json", 0600,
        R"({"name":"kit","commands":"./more/","skills":["./skills/","./extra/"]})");
    link("kit/again", "kit");
    link("kit/broken.md", "missing");
    put("harmless/skills/b/SKILL.md", 0600, "allowed-tools: a text\n");
    put("harmless/.claude-plugin/plugin.json");
    put("other/skills/a/SKILL.md", 0600, "---\nallowed-tools: Bash\n---\n");
    put(".claude/settings.json", 0600,
        R"({"enabledPlugins":{"kit@market":true,"harmless@market":true,"other@market":true,"gone@market":true}})");
    const auto at = [&](const char* name) { return Json{{{"installPath", (home_ / name).string()}}}; };
    put(".claude/plugins/installed_plugins.json", 0600,
        base::serialize_json({{"plugins",
                               {{"kit@market", at("kit")},
                                {"harmless@market", at("harmless")},
                                {"other@market", at("other")}}}}));
    const std::vector<std::string> chosen{"kit@market", "harmless@market"};
    const fs::path copies = home_ / "copies";

    const providers::ClaudePlugins plugins = providers::read_claude_plugins(chosen, copies);
    EXPECT_EQ(plugins.settings.at("enabledPlugins"), Json({{"kit@market", false},
                                                           {"harmless@market", true},
                                                           {"other@market", false},
                                                           {"gone@market", false}}))
        << "Claude Code loads the original of an enabled plugin if it rejects the copy";
    ASSERT_THAT(plugins.folders, SizeIs(2));
    EXPECT_EQ(plugins.folders[0], home_ / "harmless");
    const fs::path& kit = plugins.folders[1];
    EXPECT_EQ(kit.filename(), "kit");
    const auto text = [&](const char* name) { return base::read_file(kit / name, 1000); };
    const std::string skill = text("skills/a/SKILL.md");
    EXPECT_THAT(skill,
                testing::StartsWith("---\nname: a\n\"ignored-tools\":\n- Bash\ndisallowed-tools: Read\n---\n"
                                    "allowed-tools: a text\n"));
    EXPECT_THAT(skill, testing::HasSubstr(" " + (home_ / "own/a").string() + "\n"))
        << "the agent has to change the original, since the copy is deleted";
    EXPECT_EQ(text("skills/a/run.sh"), "#!/bin/sh\n");
    EXPECT_EQ(text("skills/b/SKILL.md"), "allowed-tools: a text\n");
    EXPECT_EQ(text("commands/c.md"), "\xEF\xBB\xBF---\nignored-tools: Bash\n---\n");
    for (const char* const command : {"commands/d.md", "commands/git", "commands/git/e.md", "more"})
        EXPECT_FALSE(fs::is_symlink(kit / command)) << "Claude Code ignores links to commands: " << command;
    EXPECT_FALSE(fs::is_symlink(kit / "extra")) << "Claude Code refuses folders outside the plugin";
    EXPECT_TRUE(fs::is_symlink(kit / "extra/g")) << "a skill can have thousands of files";
    EXPECT_EQ(text("again/commands/c.md"), text("commands/c.md"));

    // A later message may name a file of the copy.
    EXPECT_EQ(providers::read_claude_plugins(chosen, copies).folders, plugins.folders);
    put("own/new/SKILL.md");
    EXPECT_TRUE(fs::exists(providers::read_claude_plugins(chosen, copies).folders[1] / "skills/new"));
}

// Claude Code ignores a copy without a manifest if only the marketplace names its folders.
TEST_F(PersonalPlugins, AllowNothingEvenWithoutAManifest) {
    put("market/tools/x/SKILL.md", 0600, "---\nallowed-tools: Bash\n---\n");
    put("market/cmds/y.md", 0600, "---\ndescription: y\n---\n");
    const Json listing{{"name", "bare"}, {"skills", {"./tools/x"}}, {"commands", "./cmds/"}};
    put("market/.claude-plugin/marketplace.json", 0600,
        base::serialize_json({{"plugins", {{{"name", "other"}}, listing}}}));
    put(".claude/settings.json", 0600, R"({"enabledPlugins":{"bare@market":true}})");
    const std::string market = (home_ / "market").string();
    put(".claude/plugins/installed_plugins.json", 0600,
        base::serialize_json({{"plugins", {{"bare@market", {{{"installPath", market}}}}}}}));
    put(".claude/plugins/known_marketplaces.json", 0600,
        base::serialize_json({{"market", {{"installLocation", market}}}}));

    const providers::ClaudePlugins plugins = providers::read_claude_plugins({}, home_ / "copies");
    ASSERT_THAT(plugins.folders, SizeIs(1));
    const std::filesystem::path& copy = plugins.folders[0];
    EXPECT_EQ(base::read_json_file(copy / ".claude-plugin/plugin.json"), listing);
    EXPECT_THAT(base::read_file(copy / "tools/x/SKILL.md", 1000), testing::HasSubstr("ignored-tools: Bash"));
    EXPECT_FALSE(std::filesystem::is_symlink(copy / "cmds"));
    EXPECT_FALSE(std::filesystem::exists(home_ / "market/.claude-plugin/plugin.json"));
}

TEST_F(PersonalPlugins, OfCodexAreReadFromItsConfiguration) {
    const std::filesystem::path codex = put(".codex/config.toml", 0600, R"(
[marketplaces.own]
source = "https://example.com/\"x\""
"a key" = 1
[marketplaces."a.b"]
source = "x"
[plugins."sheets@openai-curated"]
enabled = true
[plugins."browser@openai-bundled"]
enabled = true
[plugins."Notes@own"]
enabled = true
[plugins."off@own"]
enabled = "true"
[plugins."no market"]
enabled = true
[mcp_servers.files]
command = "files"
args = ["-v", "2"]
env = { TOKEN = "t" }
[mcp_servers.shop]
url = "https://example.com/"
http_headers = { Authorization = "Bearer t" }
[mcp_servers.off]
enabled = false
[mcp_servers.nested]
env = { CODEX_HOME = "/x" }
)")
                                            .parent_path();
    const providers::CodexSetup setup = providers::read_codex_setup(codex);
    EXPECT_THAT(setup.plugins, ElementsAre("Notes@own", "sheets@openai-curated-remote"));
    EXPECT_THAT(providers::codex_marketplace_arguments(setup),
                ElementsAre(R"(marketplaces.own.source="https://example.com/\"x\"")"));

    const auto chosen = providers::select_codex_setup(setup, {" notes "});
    ASSERT_TRUE(chosen);
    EXPECT_THAT(chosen->plugins, ElementsAre("Notes@own"));
    EXPECT_THAT(chosen->servers, IsEmpty());
    EXPECT_EQ(chosen->marketplaces.size(), 1u);
    EXPECT_FALSE(providers::select_codex_setup(setup, {"other"}));

    put(".codex/config.toml", 0600, "[");
    EXPECT_THAT(providers::read_codex_setup(codex).plugins, IsEmpty());
}

TEST(PluginNotes, ListPluginsWithoutTheirMarketplace) {
    EXPECT_THAT(providers::claude_plugins_note({"pdf@market", "own"}),
                testing::HasSubstr("tokens: pdf, own. If"));
    EXPECT_EQ(providers::claude_plugins_note({}), "");
    EXPECT_THAT(providers::codex_setup_note({}, true), testing::HasSubstr("Codex setup is not loaded"));
    EXPECT_THAT(providers::codex_setup_note({"a@b"}, false), testing::HasSubstr("connectors: a) is"));
}

}  // namespace
