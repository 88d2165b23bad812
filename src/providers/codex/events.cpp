#include <algorithm>
#include <cstdio>

#include "base/redact.h"
#include "base/text.h"
#include "providers/activity.h"
#include "providers/codex/codex.h"
#include "providers/steps.h"

namespace providers {

namespace {

constexpr std::size_t most_changes = 20;

void read_started(AgentEvent& read, const Json& item) {
    const std::string_view type = base::text(item, "type");
    if (type == "mcp_tool_call") {
        read.activity.push_back(
            of_call(show_server_tool(std::string{base::text(item, "server")},
                                     std::string{base::text(item, "tool")}, base::member(item, "arguments")),
                    base::text(item, "id")));
    } else if (type == "command_execution") {
        read.activity.push_back(
            of_call(activity("terminal", preview(item, "command", 200)), base::text(item, "id")));
    }
}

void read_completed(AgentEvent& read, const Json& item) {
    const std::string_view type = base::text(item, "type");
    const auto text = base::optional_text(item, "text");
    if (text && (type == "agent_message" || type == "reasoning")) {
        if (auto said = remark(*text)) read.activity.push_back(std::move(*said));
    }
    if (text && type == "agent_message") {
        read.answer = read.text = *text;
        // Codex also reports a question to the user in this way. Its last words don't repeat the question.
        read.is_for_user = base::is_text(item, "phase", "final_answer");
    }
    if (type == "command_execution" || type == "mcp_tool_call") {
        const Json& printed = type == "command_execution"
                                  ? base::member(item, "aggregated_output")
                                  : base::member(base::member(item, "result"), "content");
        read.printed.push_back({std::string{base::text(item, "id")}, printed_text(printed),
                                base::is_text(item, "status", "failed")});
    }
    if (type == "web_search") {
        // The query is reported only now. If a page is opened, the same member contains its address.
        const bool opens = base::is_text(base::member(item, "action"), "type", "open_page");
        read.activity.push_back(activity("web", (opens ? "" : "Search: ") + preview(item, "query", 160)));
    }
    if (type != "file_change" || base::is_text(item, "status", "failed")) return;
    for (const Json& change : base::array(item, "changes")) {
        if (read.activity.size() == most_changes) break;
        read.activity.push_back(activity(
            "file", std::string{base::text(change, "kind", "edit")} + " " + preview(change, "path", 160)));
    }
}

// Parses "Reconnecting... 2/5 (stream disconnected before completion)".
void read_retry(AgentEvent& read) {
    int number = 0, most = 0, end = 0;
    if (std::sscanf(read.complaint.c_str(), "Reconnecting... %d/%d%n", &number, &most, &end) != 2) return;
    const std::string reason = base::redacted_summary(read.complaint.substr(static_cast<std::size_t>(end)));
    read.activity.push_back(another_try("The connection broke " + reason, number, most));
}

Json to_plan(const Json& items) {
    Json plan = Json::array();
    bool is_next = true;  // the first open step is in progress
    for (const Json& item : items) {
        const bool is_done = base::flag(item, "completed");
        plan.push_back(make_step(base::text(item, "text"), is_done   ? "completed"
                                                           : is_next ? "in_progress"
                                                                     : "pending"));
        if (!is_done) is_next = false;
    }
    return plan;
}

void read_plan(AgentEvent& read, const Json& item) {
    if (base::is_text(item, "type", "todo_list")) {
        read.plan = to_plan(base::array(item, "items"));
    } else if (base::is_text(item, "type", "mcp_tool_call") && base::is_text(item, "tool", "show_steps") &&
               base::is_text(item, "server", "tavrel_agents")) {
        const Json& given = base::member(item, "arguments");
        Json steps = shown_steps(
            given.is_string() ? base::read_json(given.get<std::string>()).value_or(Json{}) : given);
        if (!steps.empty()) read.plan = std::move(steps);
    }
}

}  // namespace

AgentEvent read_codex_event(const Json& event, const Json&) {
    AgentEvent read;
    const std::string_view type = base::text(event, "type");
    const Json& item = base::member(event, "item");
    if (type == "thread.started") read.session = base::text(event, "thread_id");
    if (type == "error" || type == "turn.failed") {
        read.complaint = base::text(event, "message", base::text(base::member(event, "error"), "message"));
        read.gives_up = type == "turn.failed";
        read_retry(read);
    }
    if (type == "item.started") read_started(read, item);
    if (type == "item.completed") read_completed(read, item);
    read_plan(read, item);
    if (type == "turn.completed") {
        read.context_tokens = base::integer(base::member(event, "usage"), "input_tokens");
        read.ends_turn = true;
    }
    return read;
}

void count_codex_turn(Json& event, Session& session) {
    if (!base::is_text(event, "type", "turn.completed")) return;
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
