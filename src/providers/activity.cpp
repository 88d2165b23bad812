#include "providers/activity.h"

#include <fmt/format.h>

#include "base/text.h"
#include "base/time.h"
#include "providers/browser_use.h"
#include "store/task_members.h"

namespace providers {

constexpr std::size_t longest_remark = 600;
constexpr std::size_t longest_command = 200;

Json activity(std::string_view kind, std::string text) {
    return {{"at", base::now_seconds()}, {"kind", kind}, {"text", std::move(text)}};
}

Json of_call(Json step, std::string_view call) {
    if (!call.empty()) step["call"] = call;
    return step;
}

Json known_steps(const Json& task) {
    Json steps = base::array(task, "activity");
    for (const Json& step : base::array(task, store::task::late_steps))
        steps.push_back(step);
    return steps;
}

Json another_try(std::string_view reason, std::int64_t number, std::int64_t most) {
    Json step = activity("retry", fmt::format("{}; trying again ({} of {})", reason, number, most));
    step.update({{"number", number}, {"most", most}});
    return step;
}

std::string printed_text(const Json& content) {
    if (content.is_string()) return content.get<std::string>();
    std::vector<std::string> parts;
    if (content.is_array()) {
        for (const Json& part : content)
            parts.emplace_back(base::text(part, "text"));
    }
    return base::join(parts, "\n");
}

std::optional<Json> remark(std::string_view text) {
    const std::string_view said = base::trim(text);
    if (said.empty()) return std::nullopt;
    return activity("say", std::string{base::first_characters(said, longest_remark)});
}

std::string preview(const Json& input, const char* member, std::size_t most) {
    return base::shorten(base::collapse(base::text(input, member)), most);
}

Json show_server_tool(const std::string& server, const std::string& tool, const Json& input) {
    if (server.ends_with(browser_server)) {
        Json step = activity("browser", std::string{base::trim(tool + " " + preview(input, "url", 160))});
        step["browser"] = true;
        return step;
    }
    if (!server.ends_with("tavrel_work_programs")) return activity("tool", server + " · " + tool);
    std::vector<std::string> command = base::texts(input, "args");
    command.insert(command.begin(), std::string{base::text(input, "program")});
    return activity("terminal", base::shorten(base::collapse(base::join(command, " ")), longest_command));
}

}  // namespace providers
