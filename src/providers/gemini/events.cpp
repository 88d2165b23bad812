#include "accounts/token_usage.h"
#include "base/redact.h"
#include "providers/activity.h"
#include "providers/gemini/gemini.h"
#include "providers/steps.h"

namespace providers {

namespace {

// How a tool call is shown: the kind of its step, and the members of its input to try, the most informative
// first.
struct Shown {
    std::string_view tool;
    std::string_view kind;
    std::string_view prefix;
    std::vector<const char*> members;
    std::size_t most;
};
const Shown shown_tools[] = {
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

Json show_tool(std::string_view name, const Json& input) {
    for (const Shown& shown : shown_tools) {
        if (shown.tool != name) continue;
        std::string told;
        for (const char* const member : shown.members)
            if (told.empty()) told = preview(input, member, shown.most);
        return activity(shown.kind, std::string{shown.prefix} + told);
    }
    // Gemini CLI joins the names of a server and its tool.
    constexpr std::string_view programs = "mcp_tavrel_work_programs_";
    if (name.starts_with(programs))
        return show_server_tool("tavrel_work_programs", std::string{name.substr(programs.size())}, input);
    return activity("tool", std::string{name});
}

void read_tool(AgentEvent& read, const Json& event) {
    const std::string_view name = base::text(event, "tool_name", "tool");
    const Json& input = base::member(event, "parameters");
    read.activity.push_back(of_call(show_tool(name, input), base::text(event, "tool_id")));
    read.settles = true;
    if (name != "mcp_tavrel_agents_show_steps") return;
    if (Json steps = shown_steps(input); !steps.empty()) read.plan = std::move(steps);
}

void read_result(AgentEvent& read, const Json& event) {
    if (const Json& stats = base::member(event, "stats"); stats.is_object())
        read.usage = accounts::reported_counts({{"inputTokens", base::member(stats, "input_tokens")},
                                                {"outputTokens", base::member(stats, "output_tokens")},
                                                {"cacheReadTokens", base::member(stats, "cached")},
                                                {"totalTokens", base::member(stats, "total_tokens")}});
    if (!base::is_text(event, "status", "error")) {
        read.settles = read.ends_turn = true;
        return;
    }
    const std::string reason = base::redacted_summary(base::text(base::member(event, "error"), "message"));
    read.failure = "Gemini reported an unsuccessful result" + (reason.empty() ? "" : ": " + reason) + ".";
}

}  // namespace

AgentEvent read_gemini_event(const Json& event, const Json&) {
    AgentEvent read;
    const std::string_view type = base::text(event, "type");
    if (type == "init") read.model = base::text(event, "model");
    if (type == "message" && base::is_text(event, "role", "assistant")) {
        read.is_glimpse = true;
        read.growing = base::text(event, "content");
    }
    if (type == "tool_use") read_tool(read, event);
    if (type == "tool_result")
        read.printed.push_back({std::string{base::text(event, "tool_id")},
                                std::string{base::text(event, "output")},
                                base::is_text(event, "status", "error")});
    if (type == "error") read.complaint = base::text(event, "message");
    if (type == "result") read_result(read, event);
    return read;
}

}  // namespace providers
