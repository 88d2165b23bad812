#include "providers/acp/agent_quirks.h"

#include <algorithm>
#include <vector>

#include "base/text.h"

namespace providers::acp {

namespace {

std::optional<Tool> read_tool(const Json& details, const char* server, const char* name) {
    const auto of_server = base::optional_text(details, server);
    const auto tool = base::optional_text(details, name);
    if (!of_server || !tool) return std::nullopt;
    return Tool{*of_server, *tool};
}

// Parses "mcp__server__tool".
std::optional<Tool> tool_from_full_name(const Json& call) {
    constexpr std::string_view prefix = "mcp__";
    const Json& mark = base::member(base::member(call, "_meta"), "claudeCode");
    const std::string_view name = base::text(call, "name", base::text(mark, "toolName"));
    const std::size_t end = name.find("__", prefix.size());
    if (!name.starts_with(prefix) || end == std::string_view::npos) return std::nullopt;
    return Tool{std::string{name.substr(prefix.size(), end - prefix.size())},
                std::string{name.substr(end + 2)}};
}

std::optional<Tool> tool_from_marked_input(const Json& call) {
    if (!base::flag(base::member(call, "_meta"), "is_mcp_tool_call")) return std::nullopt;
    return read_tool(base::member(call, "rawInput"), "server", "tool");
}

std::optional<Tool> tool_from_gemini_metadata(const Json& call) {
    return read_tool(base::member(base::member(base::member(call, "_meta"), "gemini-cli"), "mcp"),
                     "server_name", "tool_name");
}

// For programs whose settings allow Tavrel's tools, so that they never ask about these.
std::optional<Tool> no_tool(const Json&) {
    return std::nullopt;
}

// For unknown programs: the input must consist of nothing but the tool's name and arguments.
std::optional<Tool> tool_from_plain_input(const Json& call) {
    const Json& input = base::member(call, "rawInput");
    const std::size_t members = input.contains("Arguments") ? 3 : 2;
    if (!input.is_object() || input.size() != members) return std::nullopt;
    return read_tool(input, "ServerName", "ToolName");
}

constexpr Quirks known_quirks[] = {
    // In "plan" it has run commands and written files without asking.
    {"claude", {"default", "default", "default", "bypassPermissions"}, tool_from_full_name, true},
    // In "workspace-write" it would run commands in the folder without asking.
    {"codex", {"read-only", "read-only", "read-only", "agent-full-access"}, tool_from_marked_input, true},
    // In "plan" it never reports that the usage limit is reached.
    {"gemini", {"default", "default", "default", "yolo"}, tool_from_gemini_metadata},
    {"opencode", {opencode_agent, opencode_agent, opencode_agent, {}}, no_tool, true},
};

// Words in the names of suitable modes, for each of store::Rights. A mode that only asks also suits work in a
// folder, because Tavrel then allows changes inside it without the user.
const std::vector<std::string_view> mode_words[] = {
    {"read-only", "readonly", "read", "plan"},
    {"workspace-write", "default", "ask", "workspace"},
    {"workspace-write", "default", "ask", "workspace"},
    {"full-access", "full", "bypass", "yolo", "auto"},
};

}  // namespace

const Quirks* quirks_of(const Json& initialized) {
    const std::string name = base::lower(base::text(base::member(initialized, "agentInfo"), "name"));
    const Quirks* const found = std::ranges::find_if(
        known_quirks, [&](const Quirks& quirks) { return name.find(quirks.name_part) != std::string::npos; });
    return found == std::end(known_quirks) ? nullptr : found;
}

std::string choose_mode(const Quirks* quirks, const Json& session, store::Rights rights) {
    const Json& offered = base::array(base::member(session, "modes"), "availableModes");
    const auto rights_index = static_cast<std::size_t>(rights);
    if (quirks) {
        // OpenCode lists its modes elsewhere, and rejects an unknown one when it is set.
        if (offered.empty()) return std::string{quirks->modes[rights_index]};
        for (const Json& mode : offered)
            if (base::text_equals(mode, "id", quirks->modes[rights_index]))
                return std::string{quirks->modes[rights_index]};
    }
    for (const std::string_view word : mode_words[rights_index]) {
        for (const Json& mode : offered) {
            const std::string_view id = base::text(mode, "id");
            const std::string details =
                base::lower(std::string{id} + " " + std::string{base::text(mode, "name")});
            if (!id.empty() && details.find(word) != std::string::npos) return std::string{id};
        }
    }
    return {};
}

std::optional<Tool> tool_of(const Quirks* quirks, const Json& call) {
    return (quirks ? quirks->tool : tool_from_plain_input)(call);
}

}  // namespace providers::acp
