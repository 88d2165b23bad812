#include <algorithm>
#include <fmt/format.h>

#include "base/numbers.h"
#include "base/redact.h"
#include "base/text.h"
#include "providers/activity.h"
#include "providers/browser_use.h"
#include "providers/claude/claude.h"
#include "providers/plan_steps.h"

namespace providers {

namespace {

constexpr int max_auth_attempts = 4;

// How a tool call is shown: the kind of its step, and the most informative member of its input.
struct ToolDisplay {
    std::string_view tool;
    std::string_view kind;
    std::string_view prefix;
    const char* member;
    std::size_t max_characters;
};
constexpr ToolDisplay tool_displays[] = {
    {"Bash", "terminal", "", "command", 200},
    {"PowerShell", "terminal", "", "command", 200},
    {"Read", "read", "", "file_path", 160},
    {"Glob", "read", "Glob ", "pattern", 120},
    {"Grep", "read", "Grep ", "pattern", 120},
    {"Edit", "file", "Edit ", "file_path", 160},
    {"Write", "file", "Write ", "file_path", 160},
    {"MultiEdit", "file", "MultiEdit ", "file_path", 160},
    {"NotebookEdit", "file", "NotebookEdit ", "file_path", 160},
    {"Task", "agent", "", "description", 160},
    {"Agent", "agent", "", "description", 160},
    {"Skill", "skill", "", "skill", 120},
    {"WebFetch", "web", "", "url", 200},
    {"WebSearch", "web", "Search: ", "query", 160},
};

Json tool_step(std::string_view name, const Json& input) {
    for (const ToolDisplay& display : tool_displays) {
        if (display.tool == name)
            return activity(display.kind, std::string{display.prefix} +
                                              preview(input, display.member, display.max_characters));
    }
    const std::size_t separator = name.rfind("__");
    const bool has_server = separator != std::string_view::npos;
    const std::string tool{has_server ? name.substr(separator + 2) : name};
    if (name.starts_with(fmt::format("mcp__{}__", browser_server)))
        return server_tool_step(browser_server, tool, input);
    for (const char* const word : {"chrome", "browser", "playwright"}) {
        if (name.find(word) != std::string_view::npos)
            return activity("browser", tool + " " + preview(input, "url", 160));
    }
    return has_server ? server_tool_step(std::string{name.substr(0, separator)}, tool, input)
                      : activity("tool", tool);
}

// Returns the latest step with this number. Numbers continue from message to message of a chat and start
// again with another account. Older programs don't report them (set_step_number()); the number is then the
// step's position.
Json::iterator find_step(Json& plan, std::string_view number) {
    for (auto step = plan.end(); step != plan.begin();)
        if (base::text_equals(*--step, "number", number)) return step;
    const std::size_t position = base::parse_number<std::size_t>(number).value_or(0);
    const bool is_position =
        position >= 1 && position <= plan.size() && !plan[position - 1].contains("number");
    return is_position ? plan.begin() + static_cast<std::ptrdiff_t>(position - 1) : plan.end();
}

// Returns the plan after a call of a tool that manages a list of steps, nullopt if it doesn't change.
std::optional<Json> changed_plan(const Json& before, std::string_view tool, const Json& input) {
    if (tool == "TodoWrite") {
        Json plan = Json::array();
        for (const Json& item : base::array(input, "todos"))
            plan.push_back(
                make_plan_step(base::text(item, "content"), base::text(item, "status", "pending")));
        return plan;
    }
    if (tool == "mcp__tavrel_agents__show_steps") {
        Json plan = read_plan_steps(input);
        if (plan.empty()) return std::nullopt;
        return plan;
    }
    if (tool != "TaskCreate" && tool != "TaskUpdate") return std::nullopt;

    Json plan = before.is_array() ? before : Json::array();
    if (tool == "TaskCreate") {
        plan.push_back(make_plan_step(base::text(input, "subject"), "pending"));
        return plan;
    }
    const auto step = find_step(plan, base::text(input, "taskId"));
    if (step == plan.end()) return std::nullopt;
    if (const auto status = base::optional_text(input, "status")) (*step)["status"] = *status;
    if (base::text_equals(*step, "status", "deleted") && step->contains("number")) plan.erase(step);
    return plan;
}

// Whether the event is the agent's own. Subagents report in the same stream, but their text, plans and
// prompts are not the agent's.
bool is_from_main_agent(const Json& event) {
    return base::member(event, "parent_tool_use_id").is_null();
}

void read_message(AgentEvent& parsed, const Json& event, const Json& plan) {
    const Json& message = base::member(event, "message");
    const Json& content = base::array(message, "content");
    for (const Json& part : content) {
        const auto text = base::optional_text(part, "text");
        if (!base::text_equals(part, "type", "text") || !text) continue;
        if (auto step = text_step(*text)) parsed.activity.push_back(std::move(*step));
        if (is_from_main_agent(event)) parsed.text += (parsed.text.empty() ? "" : "\n\n") + *text;
    }
    for (const Json& part : content) {
        if (!base::text_equals(part, "type", "tool_use")) continue;
        const std::string_view name = base::text(part, "name", "tool");
        const Json& input = base::member(part, "input");
        parsed.activity.push_back(with_call_id(tool_step(name, input), base::text(part, "id")));
        if (!is_from_main_agent(event)) continue;
        if (auto steps = changed_plan(parsed.plan ? *parsed.plan : plan, name, input))
            parsed.plan = std::move(steps);
    }
    if (!is_from_main_agent(event)) return;
    const Json& usage = base::member(message, "usage");
    for (const char* const name :
         {"input_tokens", "cache_read_input_tokens", "cache_creation_input_tokens"}) {
        parsed.context_tokens += std::max<std::int64_t>(base::integer(usage, name), 0);
    }
}

// Sets the number of a new step. The program reports it in the result of the call that created the step.
void set_step_number(AgentEvent& parsed, const Json& event, const Json& plan) {
    const Json& created = base::member(base::member(event, "tool_use_result"), "task");
    const auto number = base::optional_text(created, "id");
    if (!number || !is_from_main_agent(event)) return;
    const Json text = make_plan_step(base::text(created, "subject"), "")["text"];
    Json numbered = plan;
    const auto step = std::ranges::find_if(numbered, [&](const Json& one) {
        return !one.contains("number") && base::member(one, "text") == text;
    });
    if (step == numbered.end()) return;
    (*step)["number"] = *number;
    parsed.plan = std::move(numbered);
}

void read_tool_results(AgentEvent& parsed, const Json& event) {
    for (const Json& part : base::array(base::member(event, "message"), "content")) {
        if (!base::text_equals(part, "type", "tool_result")) continue;
        std::string text = tool_result_text(base::member(part, "content"));
        for (const char* const mark : {"<tool_use_error>", "</tool_use_error>"})
            text = base::replace_all(text, mark, "");
        parsed.tool_results.push_back(
            {std::string{base::text(part, "tool_use_id")}, std::move(text), base::flag(part, "is_error")});
    }
}

void read_result(AgentEvent& parsed, const Json& event) {
    parsed.answer = base::optional_text(event, "result");
    if (!base::flag(event, "is_error")) {
        parsed.ends_turn = true;
        return;
    }
    const std::string reason =
        base::redacted_summary(parsed.answer.value_or(base::join(base::texts(event, "errors"), "\n")));
    parsed.failure = "Claude reported an unsuccessful result" + (reason.empty() ? "" : ": " + reason) +
                     ". Any reported token measurements were retained.";
    parsed.is_limit = base::integer(event, "api_error_status") == 429;
}

// Reports that the program repeats its request to the service. It does so ten times over several minutes,
// even if that is hopeless. After a failed authentication, the turn therefore fails early.
void read_retry(AgentEvent& parsed, const Json& event) {
    const std::int64_t status = base::integer(event, "error_status");
    const std::int64_t attempt = base::integer(event, "attempt");
    const std::string reason =
        std::to_string(status) + " " + base::redacted_summary(base::text(event, "error"));
    parsed.activity.push_back(
        retry_step("The service answered " + reason, attempt, base::integer(event, "max_retries")));
    if (status == 401 && attempt >= max_auth_attempts) {
        parsed.failure = "Claude reported an unsuccessful result: Failed to authenticate (" + reason +
                         "). Any reported token measurements were retained.";
    }
}

// Reads the list of commands and subagents in the background. When one has ended, the program starts another
// turn by itself.
void read_background(AgentEvent& parsed, const Json& event) {
    parsed.background.emplace();
    for (const Json& task : base::array(event, "tasks"))
        parsed.background->push_back({.id = std::string{base::text(task, "task_id")},
                                      .name = std::string{base::text(task, "description", "a command")}});
}

// Returns the response to a request of the program. The program passes on questions of tool servers to the
// user and would wait for an answer forever. These are canceled, so that the agent goes on.
Json answer_request(const Json& event) {
    const Json& id = base::member(event, "request_id");
    const std::string_view asked = base::text(base::member(event, "request"), "subtype");
    if (asked != "elicitation")
        return {{"type", "control_response"},
                {"response", {{"subtype", "error"}, {"request_id", id}, {"error", asked}}}};
    return {{"type", "control_response"},
            {"response", {{"subtype", "success"}, {"request_id", id}, {"response", {{"action", "cancel"}}}}}};
}

void read_delta(AgentEvent& parsed, const Json& event) {
    parsed.is_delta = true;
    if (!is_from_main_agent(event)) return;
    const Json& details = base::member(event, "event");
    parsed.begins_text = base::text_equals(details, "type", "content_block_start");
    const Json& delta = base::member(details, "delta");
    if (base::text_equals(delta, "type", "text_delta")) parsed.delta = base::text(delta, "text");
}

}  // namespace

AgentEvent read_claude_event(const Json& event, const Json& plan) {
    AgentEvent parsed;
    const std::string_view type = base::text(event, "type");
    if (type == "stream_event") read_delta(parsed, event);
    if (type == "assistant") read_message(parsed, event, plan);
    if (type == "user") {
        read_tool_results(parsed, event);
        set_step_number(parsed, event, plan);
    }
    if (type == "result") read_result(parsed, event);
    if (type == "control_request") parsed.reply = answer_request(event);
    if (type == "rate_limit_event") parsed.limit = base::member(event, "rate_limit_info");
    if (type == "system") {
        const std::string_view subtype = base::text(event, "subtype");
        if (subtype == "api_retry") read_retry(parsed, event);
        if (subtype == "background_tasks_changed") read_background(parsed, event);
        // With the variable `claude_restrict_variable`, a mistake in the user's settings keeps Claude
        // Code from working at all. prepare_claude_retry() recognizes this failure and leaves these
        // settings out.
        if (base::text_equals(base::member(event, "prompt_submit_outcome"), "no_verdict_kind",
                              "personal_config_refused"))
            parsed.failure =
                claude_restrict_variable + (": " + base::redacted_summary(base::text(event, "content")));
        if (subtype == "task_started")
            parsed.started_task = {.id = std::string{base::text(event, "task_id")},
                                   .call = std::string{base::text(event, "tool_use_id")}};
    }
    return parsed;
}

}  // namespace providers
