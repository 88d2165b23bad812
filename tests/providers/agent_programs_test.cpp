#include "providers/agent_programs.h"

#include "base/failure.h"
#include "home.h"
#include "providers/acp/acp.h"

using providers::find_agent_program;
using providers::find_installed;

namespace {

std::string lookup_result(const Json& account) {
    try {
        return "found " + providers::find_program_of(account).string();
    } catch (const Failure& failure) {
        return failure.what();
    }
}

const std::filesystem::path codex_package = "lib/node_modules/@openai/codex";
#ifdef __aarch64__
const std::filesystem::path native = "codex-linux-arm64/vendor/aarch64-unknown-linux-musl/bin/codex";
#else
const std::filesystem::path native = "codex-linux-x64/vendor/x86_64-unknown-linux-musl/bin/codex";
#endif

}  // namespace

using AgentPrograms = Home;

TEST_F(AgentPrograms, AreFoundInInstallationFolders) {
    const auto& claude = *find_agent_program("claude-code");
    const auto& codex = *find_agent_program("codex");
    EXPECT_FALSE(find_installed(codex));

    // The native installer creates a link to a file that is named after its version.
    put(".local/share/claude/versions/2.1.3");
    put(".local/share/claude/versions/2.1.10");
    put(".local/share/claude/versions/2.1.9");
    put(".local/share/claude/versions/3.0.0", 0600);  // an unfinished download
    link(".local/bin/claude", ".local/share/claude/versions/2.1.3");
    EXPECT_EQ(find_installed(claude), home_ / ".local/share/claude/versions/2.1.10");
    const auto first = link("bin/claude", ".local/share/claude/versions/2.1.3");
    EXPECT_EQ(find_installed(claude), first);

    // npm creates a link to a script, which starts the program in a package next to its own or inside it.
    put(codex_package / "bin/codex.js");
    const auto script = link("bin/codex", codex_package / "bin/codex.js");
    EXPECT_EQ(find_installed(codex), script);
    const auto sibling = put("lib/node_modules/@openai" / native);
    EXPECT_EQ(find_installed(codex), sibling);
    const auto inner = put(codex_package / "node_modules/@openai" / native);
    EXPECT_EQ(find_installed(codex), inner);
}

TEST_F(AgentPrograms, AreFoundByTheCommandOfTheAccount) {
    const Json own = {{"command", "~/tools/agent"}}, antigravity = {{"acpAgent", "antigravity"}};
    EXPECT_FALSE(providers::find_acp_program(own));
    EXPECT_FALSE(providers::find_acp_program(antigravity));
    put("tools/agent");
    put(".local/share/agy/bin/agy");
    EXPECT_EQ(providers::find_acp_program(own), home_ / "tools/agent");
    EXPECT_EQ(providers::find_acp_program(antigravity), home_ / ".local/share/agy/bin/agy");
}

TEST_F(AgentPrograms, ASelectedFileMustBeTheOfficialProgram) {
    const std::string wrapper = "Select the official codex.exe or claude.exe, not a shell wrapper";
    const auto versioned = put("versions/2.1.10");
    const auto claude = link("tools/claude", "versions/2.1.10");
    const auto codex = put("tools/CODEX");
    const auto text = put("texts/claude", 0600);
    const auto script = put("tools/claude.sh");
    const struct {
        const char* method;
        std::string selected;
        std::string expected;
    } cases[] = {
        {"claude-code", claude, "found " + claude.string()},
        {"codex", codex, "found " + codex.string()},
        {"claude-code", codex, wrapper},
        {"claude-code", script, wrapper},
        {"claude-code", home_ / "claude", "CLI executable not found"},
        {"claude-code", text, "CLI executable not found"},
        {"claude-code", "", "claude.exe was not found. Install the official CLI and select its executable."},
        {"codex", "", "codex.exe was not found. Install the official CLI and select its executable."},
        {"api", "", "Unsupported account method"},
    };
    for (const auto& [method, selected, expected] : cases) {
        EXPECT_EQ(lookup_result({{"method", method}, {"executable", selected}}), expected) << selected;
    }
}

TEST_F(AgentPrograms, PreferANewerCodexToOneInsideAnApplication) {
    const auto inside = put("apps/OpenAI/Codex/bin/1.0/codex");
    const Json account{{"method", "codex"}, {"executable", inside.string()}};
    EXPECT_EQ(lookup_result(account), "found " + inside.string());
    const auto installed = put("bin/codex");
    const auto now = std::filesystem::last_write_time(inside);
    for (const int hours : {1, -1}) {
        std::filesystem::last_write_time(installed, now + std::chrono::hours{hours});
        EXPECT_EQ(lookup_result(account), "found " + (hours > 0 ? installed : inside).string());
    }
}

TEST(AgentProgramEfforts, UseTheNamesOfTheProgram) {
    const struct {
        const char* method;
        const char* effort;
        std::optional<std::string_view> word;
    } cases[] = {{"claude-code", "ultra", "max"},
                 {"codex", "ultra", "xhigh"},
                 {"codex", "low", "low"},
                 {"codex", "MAX", std::nullopt},
                 {"claude-code", "", std::nullopt}};
    for (const auto& [method, effort, word] : cases) {
        EXPECT_EQ(providers::effort_name(*find_agent_program(method), effort), word) << method << effort;
    }
}
