#include "providers/activity.h"

#include <fmt/format.h>

#include "base/text.h"
#include "base/time.h"
#include "providers/browser_use.h"
#include "store/task_members.h"

namespace providers {

constexpr std::size_t max_text_characters = 600;
constexpr std::size_t max_command_characters = 200;

Json activity(std::string_view kind, std::string text) {
    return {{"at", base::now_seconds()}, {"kind", kind}, {"text", std::move(text)}};
}

Json with_call_id(Json step, std::string_view call) {
    if (!call.empty()) step["call"] = call;
    return step;
}

Json stored_steps(const Json& task) {
    Json steps = base::array(task, "activity");
    for (const Json& step : base::array(task, store::task::last_steps))
        steps.push_back(step);
    return steps;
}

Json retry_step(std::string_view reason, std::int64_t number, std::int64_t limit) {
    Json step = activity("retry", fmt::format("{}; trying again ({} of {})", reason, number, limit));
    step.update({{"number", number}, {"most", limit}});
    return step;
}

std::string tool_result_text(const Json& content) {
    if (content.is_string()) return content.get<std::string>();
    std::vector<std::string> parts;
    if (content.is_array()) {
        for (const Json& part : content)
            parts.emplace_back(base::text(part, "text"));
    }
    return base::join(parts, "\n");
}

std::optional<Json> text_step(std::string_view text) {
    const std::string_view shown = base::trim(text);
    if (shown.empty()) return std::nullopt;
    return activity("say", std::string{base::first_characters(shown, max_text_characters)});
}

std::string preview(const Json& input, const char* member, std::size_t limit) {
    return base::shorten(base::collapse_spaces(base::text(input, member)), limit);
}

Json server_tool_step(const std::string& server, const std::string& tool, const Json& input) {
    if (server.ends_with(browser_server)) {
        Json step = activity("browser", std::string{base::trim(tool + " " + preview(input, "url", 160))});
        step["browser"] = true;
        return step;
    }
    if (!server.ends_with("tavrel_work_programs")) return activity("tool", server + " · " + tool);
    std::vector<std::string> command = base::texts(input, "args");
    command.insert(command.begin(), std::string{base::text(input, "program")});
    return activity("terminal",
                    base::shorten(base::collapse_spaces(base::join(command, " ")), max_command_characters));
}

}  // namespace providers
