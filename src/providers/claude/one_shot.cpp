#include "base/text.h"
#include "providers/claude/claude.h"

namespace providers {

std::vector<std::string> claude_one_shot_arguments(const std::string& model) {
    std::vector<std::string> all = {
        "-p",
        "--output-format",
        "json",
        "--no-session-persistence",
        "--tools",
        "",
        "--strict-mcp-config",
        "--setting-sources",
        "",
        "--settings",
        R"({"disableAllHooks":true,"autoMemoryEnabled":false,"enabledPlugins":{},"disableClaudeAiConnectors":true})"};
    if (!model.empty()) all.insert(all.end(), {"--model", model});
    return all;
}

std::string parse_claude_answer(std::string_view output) {
    const auto answer = base::parse_json(base::trim(output));
    return answer ? std::string{base::text(*answer, "result")} : std::string{};
}

}  // namespace providers
