#include "providers/acp/tool_calls.h"

#include <algorithm>

#include "base/text.h"
#include "providers/activity.h"

namespace providers::acp {

namespace {

constexpr std::size_t max_open_calls = 200;  // an agent may never report the end of a call
constexpr std::size_t max_label_characters = 200;
constexpr int context_lines = 3;

constexpr std::pair<std::string_view, const char*> shown_kinds[] = {
    {"read", "read"},   {"search", "read"},      {"edit", "file"}, {"move", "file"},
    {"delete", "file"}, {"execute", "terminal"}, {"fetch", "web"}};

bool is_over(const Json& call) {
    return base::text_equals(call, "status", "completed") || base::text_equals(call, "status", "failed");
}

// Whether the call was only announced, which programs do before the model has written the input.
bool is_announced_only(const Json& call) {
    const Json& input = base::member(call, "rawInput");
    return base::text_equals(call, "status", "pending") && input.is_object() &&
           (input.empty() || (input.size() == 1 && input.contains("cwd")));
}

Json shorten_changes(const Json& content) {
    Json kept = Json::array();
    for (const Json& part : content) {
        if (!base::text_equals(part, "type", "diff")) continue;
        const Change change = changed_part(base::text(part, "oldText"), base::text(part, "newText"));
        kept.push_back(
            {{"path", base::member(part, "path")}, {"before", change.before}, {"after", change.after}});
    }
    return kept;
}

std::string result_text(const Json& details) {
    std::vector<std::string> parts;
    for (const Json& part : base::array(details, "content")) {
        const std::string_view text = base::trim(base::text(base::member(part, "content"), "text"));
        // Removes the code fences that some programs add.
        const std::size_t start = text.starts_with("```") ? text.find('\n') : std::string_view::npos;
        const bool is_fenced = start != std::string_view::npos && text.ends_with("\n```");
        parts.emplace_back(is_fenced ? base::trim(text.substr(start, text.size() - start - 3)) : text);
    }
    if (!parts.empty()) return base::join(parts, "\n");
    const Json& output = base::member(details, "rawOutput");
    return output.is_string() ? output.get<std::string>()
                              : std::string{base::text(base::member(output, "error"), "message")};
}

// Return the position `lines` lines after or before `at`.
std::size_t line_end(std::string_view text, std::size_t at, int lines) {
    for (; lines > 0 && at < text.size(); --lines) {
        const std::size_t end = text.find('\n', at);
        if (end == std::string_view::npos) return text.size();
        at = end + 1;
    }
    return at;
}
std::size_t line_start(std::string_view text, std::size_t at, int lines) {
    for (; at > 0; --lines) {
        const std::size_t before = text.rfind('\n', at - 1);
        if (before == std::string_view::npos) return 0;
        if (lines == 0) return before + 1;
        at = before;
    }
    return at;
}

}  // namespace

Change changed_part(std::string_view before, std::string_view after) {
    const std::size_t shorter = std::min(before.size(), after.size());
    std::size_t same = 0;
    while (same < shorter && before[same] == after[same])
        ++same;
    std::size_t same_end = 0;
    while (same_end < shorter - same &&
           before[before.size() - 1 - same_end] == after[after.size() - 1 - same_end])
        ++same_end;
    const std::size_t start = line_start(before, same, context_lines);
    const auto part = [&](std::string_view text) {
        const std::size_t end = line_end(text, text.size() - same_end, context_lines + 1);
        return std::string{text.substr(start, end - start)};
    };
    return {part(before), part(after)};
}

Json tool_call_step(const Json& call, const std::optional<Tool>& tool) {
    if (tool) {
        const Json& input = base::member(call, "rawInput");
        const Json& arguments = base::member(input, "arguments");
        return server_tool_step(tool->server, tool->name, arguments.is_object() ? arguments : input);
    }
    const auto* const kind = std::ranges::find(shown_kinds, base::text(call, "kind", "other"),
                                               &std::pair<std::string_view, const char*>::first);
    std::string label{base::text(call, "title", "tool")};
    const Json& locations = base::array(call, "locations");
    const std::string_view path = locations.empty() ? std::string_view{} : base::text(locations[0], "path");
    const bool is_unnamed = !call.contains("title") && path.empty();
    const char* const shown = kind == std::end(shown_kinds) || is_unnamed ? "tool" : kind->second;
    // Not for commands, whose path is the folder in which they run.
    if (!path.empty() && shown != std::string_view{"terminal"} && label.find(path) == std::string::npos)
        label.append(" ").append(path);
    return activity(shown, base::shorten(base::collapse_spaces(label), max_label_characters));
}

const Json& ToolCalls::add(const Json& details) {
    const std::string id{base::text(details, "toolCallId")};
    if (!open_.contains(id) && open_.size() >= max_open_calls) open_.erase(open_.begin());
    Json& call = open_[id].details;
    if (!call.is_object()) call = Json::object();
    for (const auto& [name, value] : details.items()) {
        if (name == "rawOutput" || value.is_null()) continue;
        if (value.empty() && call.contains(name)) continue;  // doesn't replace an earlier value
        if (name == "_meta" && call.contains(name) && call[name].is_object()) {
            call[name].update(value.is_object() ? value : Json::object());
        } else if (name != "content") {
            call[name] = value;
        } else if (Json changes = shorten_changes(value); !changes.empty()) {
            call["content"] = std::move(changes);
        }
    }
    return call;
}

std::optional<ToolResult> read_tool_result(const Json& details) {
    if (!is_over(details)) return std::nullopt;
    return ToolResult{std::string{base::text(details, "toolCallId")}, result_text(details),
                      base::text_equals(details, "status", "failed")};
}

std::vector<Json> ToolCalls::steps(const Quirks* quirks, bool has_moved_on) {
    std::vector<Json> steps;
    for (auto at = open_.begin(); at != open_.end();) {
        auto& [details, is_shown] = at->second;
        if (!is_shown && (has_moved_on || !is_announced_only(details))) {
            steps.push_back(with_call_id(tool_call_step(details, tool_of(quirks, details)), at->first));
            is_shown = true;
        }
        at = is_over(details) ? open_.erase(at) : std::next(at);
    }
    return steps;
}

}  // namespace providers::acp
