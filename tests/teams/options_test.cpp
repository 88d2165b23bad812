#include "agents/teams/options.h"

#include <gmock/gmock.h>

#include "agents/teams/member_prompts.h"
#include "agents/teams/snapshot.h"

using namespace teams;
using testing::ElementsAre;

namespace {

const Json usual = {"files", "web", "attachments"};

TEST(TeamOptions, ParseTheLeadsToolSelection) {
    const std::pair<Json, Json> cases[] = {
        {{{"tools", {"web", "files", "files", "Browser", 7}}}, {"files", "web"}},
        {{{"tools", {"shell"}}}, Json::array()},
        {{{"tools", true}}, usual},
        {{{"tools", false}}, Json::array()},
        {{{"tools", false}, {"plugins", {"figma"}}}, usual},
        {{{"tools", Json::array()}, {"plugins", {"figma"}}}, usual},
        {Json::object(), nullptr},
        {{{"plugins", {"figma"}}}, usual},
        {"everything", nullptr},
    };
    for (const auto& [options, groups] : cases)
        EXPECT_EQ(tool_groups(options), groups) << options;

    Json plugins = Json::array({" ", 3, std::string(200, 'a')});
    for (int i = 0; i < 12; ++i)
        plugins.push_back("plugin");
    const auto names = plugin_names({{"plugins", plugins}});
    EXPECT_EQ(names.size(), 10u);
    EXPECT_EQ(names[0], std::string(120, 'a'));
}

TEST(TeamOptions, SelectToolsForEachStage) {
    const Json editor = {{"permission", "work"}};
    const Json reader = {{"permission", "read-only"}};
    const auto groups = [](const char* stage, const Json& member, const Json& run) {
        return tools_of(run, stage, member).groups;
    };
    const Json none = {{"assignmentOptions", {{{"tools", Json::array()}}, {{"tools", {"marketing"}}}}}};
    EXPECT_THAT(groups("planning", editor, {}), ElementsAre());
    EXPECT_THAT(groups("worker", editor, {}), ElementsAre("files", "web", "attachments"));
    EXPECT_THAT(groups("worker", reader, {}), ElementsAre());
    EXPECT_THAT(groups("worker", editor, none), ElementsAre());
    EXPECT_THAT(groups("review", reader, none), ElementsAre("marketing"));
    EXPECT_THAT(groups("review", reader, {{"filesChanged", true}, {"reviewOptions", {{"tools", {"web"}}}}}),
                ElementsAre("web", "files"));
    EXPECT_THAT(groups("review", reader, {{"alone", true}}), ElementsAre("attachments"));
}

TEST(TeamPrompts, DescribeTheModelsOfTheWorkers) {
    const auto runs_on = [](const char* method, const char* model) {
        return describe_worker({{"account", {{"method", method}}}, {"model", model}})["runsOn"];
    };
    EXPECT_EQ(runs_on("claude-code", "claude-opus-4-1"),
              "Claude (Anthropic) · claude-opus-4-1 · long, demanding work, coding and complex reasoning");
    EXPECT_EQ(runs_on("codex", "GPT-5.1-Codex"), "Codex (OpenAI) · GPT-5.1-Codex");
    EXPECT_EQ(runs_on("acp", "gemini-2.5-flash-lite"),
              "an agent program · gemini-2.5-flash-lite · Google's fastest and cheapest model, for simple "
              "tasks");
    EXPECT_EQ(runs_on("acp", "solaris"), "an agent program · solaris");
    EXPECT_EQ(runs_on("", ""), "an agent program");
}

TEST(TeamSnapshot, ShowsFileNamesWithoutFolders) {
    const std::pair<const char*, const char*> cases[] = {
        {"/home/ann/a b.pdf", "a b.pdf"},
        {"C:\\Users\\ann\\plan.txt", "plan.txt"},
        {"photos/", "photos"},
        {"/", "file"},
        {"C:\\", "file"},
        {"..", "file"},
        {"/tmp/a\nb", "a\uFFFDb"},
    };
    for (const auto& [path, name] : cases)
        EXPECT_EQ(display_file_name(path), name);
}

}  // namespace
