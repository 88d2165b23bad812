#include <algorithm>
#include <cstdio>

#include "base/redact.h"
#include "base/text.h"
#include "providers/activity.h"
#include "providers/codex/codex.h"
#include "providers/plan_steps.h"

namespace providers {

namespace {

constexpr std::size_t max_changes = 20;

void read_started(AgentEvent& parsed, const Json& item) {
    const std::string_view type = base::text(item, "type");
    if (type == "mcp_tool_call") {
        parsed.activity.push_back(with_call_id(
            server_tool_step(std::string{base::text(item, "server")}, std::string{base::text(item, "tool")},
                             base::member(item, "arguments")),
            base::text(item, "id")));
    } else if (type == "command_execution") {
        parsed.activity.push_back(
            with_call_id(activity("terminal", preview(item, "command", 200)), base::text(item, "id")));
    }
}

void read_completed(AgentEvent& parsed, const Json& item) {
    const std::string_view type = base::text(item, "type");
    const auto text = base::optional_text(item, "text");
    if (text && (type == "agent_message" || type == "reasoning")) {
        if (auto step = text_step(*text)) parsed.activity.push_back(std::move(*step));
    }
    if (text && type == "agent_message") {
        parsed.answer = parsed.text = *text;
        // Codex also reports a question to the user in this way. Its last words don't repeat the question.
        parsed.is_for_user = base::text_equals(item, "phase", "final_answer");
    }
    if (type == "command_execution" || type == "mcp_tool_call") {
        const Json& printed = type == "command_execution"
                                  ? base::member(item, "aggregated_output")
                                  : base::member(base::member(item, "result"), "content");
        parsed.tool_results.push_back({std::string{base::text(item, "id")}, tool_result_text(printed),
                                       base::text_equals(item, "status", "failed")});
    }
    if (type == "web_search") {
        // The query is reported only now. If a page is opened, the same member contains its address.
        const bool opens = base::text_equals(base::member(item, "action"), "type", "open_page");
        parsed.activity.push_back(activity("web", (opens ? "" : "Search: ") + preview(item, "query", 160)));
    }
    if (type != "file_change" || base::text_equals(item, "status", "failed")) return;
    for (const Json& change : base::array(item, "changes")) {
        if (parsed.activity.size() == max_changes) break;
        parsed.activity.push_back(activity(
            "file", std::string{base::text(change, "kind", "edit")} + " " + preview(change, "path", 160)));
    }
}

// Parses "Reconnecting... 2/5 (stream disconnected before completion)".
void read_retry(AgentEvent& parsed) {
    int number = 0, limit = 0, end = 0;
    if (std::sscanf(parsed.error_message.c_str(), "Reconnecting... %d/%d%n", &number, &limit, &end) != 2)
        return;
    const std::string reason =
        base::redacted_summary(parsed.error_message.substr(static_cast<std::size_t>(end)));
    parsed.activity.push_back(retry_step("The connection broke " + reason, number, limit));
}

Json to_plan(const Json& items) {
    Json plan = Json::array();
    bool is_next = true;  // the first open step is in progress
    for (const Json& item : items) {
        const bool is_done = base::flag(item, "completed");
        plan.push_back(make_plan_step(base::text(item, "text"), is_done   ? "completed"
                                                                : is_next ? "in_progress"
                                                                          : "pending"));
        if (!is_done) is_next = false;
    }
    return plan;
}

void read_plan(AgentEvent& parsed, const Json& item) {
    if (base::text_equals(item, "type", "todo_list")) {
        parsed.plan = to_plan(base::array(item, "items"));
    } else if (base::text_equals(item, "type", "mcp_tool_call") &&
               base::text_equals(item, "tool", "show_steps") &&
               base::text_equals(item, "server", "tavrel_agents")) {
        const Json& given = base::member(item, "arguments");
        Json steps = read_plan_steps(
            given.is_string() ? base::parse_json(given.get<std::string>()).value_or(Json{}) : given);
        if (!steps.empty()) parsed.plan = std::move(steps);
    }
}

}  // namespace

AgentEvent read_codex_event(const Json& event, const Json&) {
    AgentEvent parsed;
    const std::string_view type = base::text(event, "type");
    const Json& item = base::member(event, "item");
    if (type == "thread.started") parsed.session = base::text(event, "thread_id");
    if (type == "error" || type == "turn.failed") {
        parsed.error_message =
            base::text(event, "message", base::text(base::member(event, "error"), "message"));
        parsed.is_fatal = type == "turn.failed";
        read_retry(parsed);
    }
    if (type == "item.started") read_started(parsed, item);
    if (type == "item.completed") read_completed(parsed, item);
    read_plan(parsed, item);
    if (type == "turn.completed") {
        parsed.context_tokens = base::integer(base::member(event, "usage"), "input_tokens");
        parsed.ends_turn = true;
    }
    return parsed;
}

void convert_codex_usage(Json& event, Session& session) {
    if (!base::text_equals(event, "type", "turn.completed")) return;
    Json totals = Json::object();
    for (const char* const name :
         {"input_tokens", "cached_input_tokens", "output_tokens", "reasoning_output_tokens"}) {
        const std::int64_t counted = base::integer(base::member(event, "usage"), name, -1);
        if (counted < 0) continue;
        totals[name] = counted;
        const std::int64_t before = std::max<std::int64_t>(base::integer(session.totals, name), 0);
        event["usage"][name] = std::max<std::int64_t>(counted - before, 0);
    }
    session.totals = std::move(totals);
}

}  // namespace providers
