#include "browser/tool.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include "base/files.h"
#include "base/text.h"
#include "store/failure_of.h"
#include "store/test_workspace.h"

using namespace testing;

namespace {

// Installs the browser tool with a stand-in for Node.js, which has the given version and whose npm can fail.
class Installation : public Test {
  protected:
    Installation() { ::setenv("HOME", folder.path.c_str(), 1); }
    ~Installation() override { path ? ::setenv("PATH", path->c_str(), 1) : ::unsetenv("PATH"); }

    void add_node(const char* prefix, const char* version, const char* tool_version = "1.12.0") {
        const std::filesystem::path bin = folder.path / prefix / "bin";
        const std::filesystem::path npm = folder.path / prefix / "lib/node_modules/npm/bin";
        base::make_private_folder(bin);
        base::make_private_folder(npm);
        base::write_file(npm / "npm-cli.js", "");
        base::write_file(bin / "node",
                         fmt::format(R"(#!/bin/sh
if [ "$1" = --version ]; then echo {}; exit; fi
echo "$@" "$NPM_CONFIG_REGISTRY" >> {}/calls
tool=$4/node_modules/chrome-devtools-mcp
mkdir -p $tool/build/src/bin
echo '{{"name":"chrome-devtools-mcp","version":"{}"}}' > $tool/package.json
echo > $tool/build/src/bin/chrome-devtools-mcp.js
)",
                                     version, folder.path.string(), tool_version),
                         0700);
        const std::string before = search_path.empty() ? "" : search_path + ":";
        search_path = before + bin.string();
        ::setenv("PATH", (search_path + ":/usr/bin:/bin").c_str(), 1);
    }
    std::vector<std::string> installations() const {
        const std::string calls = base::read_file(folder.path / "calls", 1 << 20);
        std::vector<std::string> all;
        for (const std::string_view line : base::lines(calls))
            if (!line.empty()) all.emplace_back(line);
        return all;
    }

    const TestFolder folder;
    const std::filesystem::path tools = folder.path / "tools";
    std::string search_path;
    const std::optional<std::string> path =
        std::getenv("PATH") ? std::optional<std::string>{std::getenv("PATH")} : std::nullopt;
};

TEST_F(Installation, RunsOnceWithTheFirstSupportedNode) {
    add_node("old", "v18.19.0");
    add_node("new", "v20.19.0");
    ::setenv("NPM_CONFIG_REGISTRY", "https://elsewhere.example", 1);
    const browser::Tool tool = browser::ensure_browser_tool(tools);
    ::unsetenv("NPM_CONFIG_REGISTRY");
    EXPECT_EQ(tool.node, folder.path / "new/bin/node");
    EXPECT_TRUE(std::filesystem::exists(tool.script));
    browser::ensure_browser_tool(tools);
    EXPECT_THAT(installations(), ElementsAre(AllOf(HasSubstr("chrome-devtools-mcp@1.12.0 --ignore-scripts"),
                                                   Not(HasSubstr("elsewhere")))));

    std::filesystem::remove(tool.script);
    for (const char* const leftover : {".tmp1a2b3c", "invalid-browser-tool-1", "chrome-devtools-mcp-1.11.0"})
        base::make_private_folder(tools / leftover / "node_modules");  // left by a kill or an earlier version
    browser::ensure_browser_tool(tools);
    EXPECT_EQ(installations().size(), 2u);
    EXPECT_THAT(base::entries_of(tools), ElementsAre(tools / "chrome-devtools-mcp-1.12.0"));
}

TEST_F(Installation, PrefersANodeWithNpm) {
    add_node("chooser", "v22.1.0");
    std::filesystem::remove_all(folder.path / "chooser/lib");
    add_node(".asdf/installs/nodejs/20.19.0", "v20.19.0");
    std::filesystem::create_symlink("/bin/mkdir", folder.path / "chooser/bin/mkdir");
    ::setenv("PATH", (folder.path / "chooser/bin").c_str(), 1);
    EXPECT_EQ(browser::ensure_browser_tool(tools).node,
              folder.path / ".asdf/installs/nodejs/20.19.0/bin/node");
}

TEST_F(Installation, RejectsAnotherVersion) {
    add_node("new", "v22.1.0", "1.13.0");
    EXPECT_EQ(failure_of([&] { browser::ensure_browser_tool(tools); }),
              "The browser tool installation did not validate");
    EXPECT_TRUE(std::filesystem::is_empty(tools));
}

TEST_F(Installation, IsRetriedAfterAFailureOnlyIfNeeded) {
    add_node("new", "v22.1.0", "1.13.0");
    const auto error = [&](bool is_needed) {
        return failure_of([&] { browser::ensure_browser_tool(tools, {}, is_needed); });
    };
    EXPECT_EQ(error(true), error(false));
    EXPECT_EQ(installations().size(), 1u);
    error(true);
    EXPECT_EQ(installations().size(), 2u);
}

TEST(BrowserTool, MayAccessTheFoldersOfItsRun) {
    const TestFolder folder;
    base::write_file(folder.path / "file", "");
    const Json entry = browser::browser_tool_entry({"/bin/node", "/tool.js"}, 9222,
                                                   {folder.path, folder.path / "file", folder.path / "gone"});
    const std::string temporary = std::filesystem::temp_directory_path();
    EXPECT_EQ(entry["args"],
              Json({"/tool.js", "--browserUrl", "http://127.0.0.1:9222", "--no-usage-statistics",
                    "--categoryPerformance=false", "--categoryEmulation=false", "--fileNavigations=false",
                    "--workspace", temporary, "--workspace", folder.path.string()}));
}

}  // namespace
