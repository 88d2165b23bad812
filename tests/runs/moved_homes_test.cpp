// A user who has moved the folders of Claude Code and Codex.
#include <gmock/gmock.h>

#include "import/local_work.h"
#include "providers/claude/setup.h"
#include "providers/home.h"
#include "providers/turn.h"
#include "runs/test_profile.h"
#include "runs/work_settings.h"
#include "skills/user_setup.h"
#include "standins/agent.h"
#include "store/records.h"
#include "tools/server_client.h"

using namespace testing;

namespace {

class MovedHomes : public Home {
  protected:
    MovedHomes() {
        set("PATH", "/usr/bin:/bin");
        set("CLAUDE_CONFIG_DIR", (home_ / "set-up/claude").string());
        set("CODEX_HOME", (home_ / "set-up/codex").string());
    }
    static std::string instructions_for(const char* method) {
        Json task{{"accountSnapshot", {{"id", "a"}, {"method", method}, {"profile", "own"}}}};
        runs::add_user_instructions(task);
        return std::string{base::text(task, "userInstructions")};
    }
    // Returns the command with which Codex, in its own home, starts the tool server that reads files.
    std::vector<std::string> folder_server(TestProfile& test, const std::filesystem::path& folder) {
        AgentStandIn codex{test.folder.path / "bin", "codex"};
        codex.set_script(
            "read all\nplay " +
            (platform::executable_path().parent_path() / "standins/codex/command.jsonl").string());
        const Json account{{"id", "codex"},
                           {"method", "codex"},
                           {"profile", "own"},
                           {"executable", codex.program().string()}};
        store::save_record(*test.lock(), store::Table::accounts, account);
        const Json task{{"id", "task"},
                        {"accountId", "codex"},
                        {"status", "running"},
                        {"logs", Json::array()},
                        {"executionMode", "work"},
                        {"access", "folder"},
                        {"workingFolderCanonical", folder.string()},
                        {"requestMessages", {{{"role", "user"}, {"content", "Say hello"}}}}};
        providers::Run run{test.profile, task, test.active.begin("run:task")};
        providers::run_turn(run);
        constexpr std::string_view setting = "mcp_servers.tavrel_folder.args=";
        for (const Json& call : codex.calls())
            for (const std::string& argument : base::texts(call, "arguments"))
                if (argument.starts_with(setting)) return Json::parse(argument.substr(setting.size()));
        return {};
    }
};

TEST_F(MovedHomes, ProvideTheUsersPluginsServersAndInstructions) {
    const std::string plugin = (home_ / "pdf").string();
    put("pdf/.claude-plugin/plugin.json");
    put("set-up/claude/settings.json", 0600,
        base::serialize_json(
            {{"enabledPlugins", {{"pdf@market", true}}}, {"permissions", {{"deny", {"Read(diary.txt)"}}}}}));
    put("set-up/claude/plugins/installed_plugins.json", 0600,
        base::serialize_json({{"plugins", {{"pdf@market", Json::array({{{"installPath", plugin}}})}}}}));
    put("set-up/claude/.claude.json", 0600, R"({"mcpServers":{"files":{"command":"f"}}})");
    put("set-up/claude/CLAUDE.md", 0600, "Be brief");
    put("set-up/claude/skills/brand/SKILL.md", 0600, "---\nname: brand\n---\nbody");
    put("set-up/claude/projects/shop/one.jsonl", 0600, R"({"cwd":"/home/ann/shop"})");
    put("set-up/codex/config.toml", 0600, "[mcp_servers.memory]\ncommand = \"npx\"\n");
    put("set-up/codex/AGENTS.md", 0600, "Be kind");
    put("set-up/codex/sessions/2027/one.jsonl", 0600, R"({"payload":{"cwd":"/home/ann/shop"}})");

    const Json all = skills::list_user_setup();
    EXPECT_EQ(all["claude"]["plugins"][0]["id"], "pdf@market");
    EXPECT_EQ(all["claude"]["skills"][0]["name"], "brand");
    EXPECT_EQ(all["codex"]["connectors"], Json({"memory"}));
    const Json servers = skills::user_tool_servers();
    ASSERT_THAT(servers, SizeIs(2));
    EXPECT_EQ(servers[0]["name"], "files");
    EXPECT_EQ(servers[1]["name"], "memory");
    EXPECT_EQ(skills::enabled_claude_plugins(), Json({"pdf@market"}));
    EXPECT_EQ(instructions_for("claude-code"), "Be brief");
    EXPECT_EQ(instructions_for("codex"), "Be kind");

    TestProfile test;
    const auto linked = providers::link_claude_setup(test.folder.path);
    ASSERT_TRUE(linked);
    EXPECT_TRUE(std::filesystem::exists(*linked / "skills/brand/SKILL.md"));
    const Json work = imports::list_local_work(*test.workspace);
    ASSERT_THAT(work, SizeIs(1));
    EXPECT_EQ(work[0]["claude"], 1);
    EXPECT_EQ(work[0]["codex"], 1);

    put("shop/diary.txt", 0600, "Dear diary");
    put("shop/prices.txt", 0600, "Tulips 3");
    const std::vector<std::string> server = folder_server(test, home_ / "shop");
    // As in the environment of an agent's tool server.
    set("CLAUDE_CONFIG_DIR", (test.folder.path / "profiles/claude").string());
    const auto answers =
        call_tools(server, {{"read_file", {{"path", "prices.txt"}}}, {"read_file", {{"path", "diary.txt"}}}});
    ASSERT_THAT(answers, SizeIs(2));
    EXPECT_EQ(answers[0].text, "Tulips 3");
    EXPECT_THAT(answers[1].text, HasSubstr("permissions.deny"));
}

}  // namespace
