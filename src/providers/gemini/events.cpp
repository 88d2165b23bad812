#include "accounts/token_usage.h"
#include "base/redact.h"
#include "providers/activity.h"
#include "providers/gemini/gemini.h"
#include "providers/plan_steps.h"

namespace providers {

namespace {

// How a tool call is shown: the kind of its step, and the members of its input to try, the most informative
// first.
struct ToolDisplay {
    std::string_view tool;
    std::string_view kind;
    std::string_view prefix;
    std::vector<const char*> members;
    std::size_t max_characters;
};
const ToolDisplay tool_displays[] = {
    {"glob", "read", "glob ", {"pattern", "path"}, 120},
    {"grep", "read", "grep ", {"pattern", "path"}, 120},
    {"grep_search", "read", "grep ", {"pattern", "dir_path"}, 120},
    {"search_file_content", "read", "search_file_content ", {"pattern", "path"}, 120},
    {"list_directory", "read", "list_directory ", {"dir_path", "path"}, 120},
    {"read_file", "read", "", {"absolute_path", "file_path"}, 160},
    {"read_many_files", "read", "", {"absolute_path", "file_path"}, 160},
    {"replace", "file", "replace ", {"file_path"}, 160},
    {"write_file", "file", "write_file ", {"file_path"}, 160},
    {"web_fetch", "web", "", {"prompt"}, 200},
    {"google_web_search", "web", "Search: ", {"query"}, 160},
    {"run_shell_command", "terminal", "", {"command"}, 200},
    {"update_topic", "say", "", {"title"}, 160},
};

Json tool_step(std::string_view name, const Json& input) {
    for (const ToolDisplay& display : tool_displays) {
        if (display.tool != name) continue;
        std::string value;
        for (const char* const member : display.members)
            if (value.empty()) value = preview(input, member, display.max_characters);
        return activity(display.kind, std::string{display.prefix} + value);
    }
    // Gemini CLI joins the names of a server and its tool.
    constexpr std::string_view programs = "mcp_tavrel_work_programs_";
    if (name.starts_with(programs))
        return server_tool_step("tavrel_work_programs", std::string{name.substr(programs.size())}, input);
    return activity("tool", std::string{name});
}

void read_tool(AgentEvent& parsed, const Json& event) {
    const std::string_view name = base::text(event, "tool_name", "tool");
    const Json& input = base::member(event, "parameters");
    parsed.activity.push_back(with_call_id(tool_step(name, input), base::text(event, "tool_id")));
    parsed.completes_text = true;
    if (name != "mcp_tavrel_agents_show_steps") return;
    if (Json steps = read_plan_steps(input); !steps.empty()) parsed.plan = std::move(steps);
}

void read_result(AgentEvent& parsed, const Json& event) {
    if (const Json& stats = base::member(event, "stats"); stats.is_object())
        parsed.usage = accounts::reported_counts({{"inputTokens", base::member(stats, "input_tokens")},
                                                  {"outputTokens", base::member(stats, "output_tokens")},
                                                  {"cacheReadTokens", base::member(stats, "cached")},
                                                  {"totalTokens", base::member(stats, "total_tokens")}});
    if (!base::text_equals(event, "status", "error")) {
        parsed.completes_text = parsed.ends_turn = true;
        return;
    }
    const std::string reason = base::redacted_summary(base::text(base::member(event, "error"), "message"));
    parsed.failure = "Gemini reported an unsuccessful result" + (reason.empty() ? "" : ": " + reason) + ".";
}

}  // namespace

AgentEvent read_gemini_event(const Json& event, const Json&) {
    AgentEvent parsed;
    const std::string_view type = base::text(event, "type");
    if (type == "init") parsed.model = base::text(event, "model");
    if (type == "message" && base::text_equals(event, "role", "assistant")) {
        parsed.is_delta = true;
        parsed.delta = base::text(event, "content");
    }
    if (type == "tool_use") read_tool(parsed, event);
    if (type == "tool_result")
        parsed.tool_results.push_back({std::string{base::text(event, "tool_id")},
                                       std::string{base::text(event, "output")},
                                       base::text_equals(event, "status", "error")});
    if (type == "error") parsed.error_message = base::text(event, "message");
    if (type == "result") read_result(parsed, event);
    return parsed;
}

}  // namespace providers
