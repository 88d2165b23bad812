#include "providers/plan_steps.h"

#include "base/text.h"

namespace providers {

namespace {

constexpr std::size_t max_step_characters = 160;
constexpr std::size_t max_steps = 30;

}  // namespace

Json make_plan_step(std::string_view text, std::string_view status) {
    return {{"text", base::shorten(base::collapse_spaces(text), max_step_characters)}, {"status", status}};
}

Json read_plan_steps(const Json& arguments) {
    Json steps = Json::array();
    std::size_t seen = 0;
    for (const Json& step : base::array(arguments, "steps")) {
        if (++seen > max_steps) break;
        const std::string_view status = base::text(step, "status");
        const bool is_known = status == "in_progress" || status == "completed";
        Json plan_step = make_plan_step(base::text(step, "text"), is_known ? status : "pending");
        if (!base::text(plan_step, "text").empty()) steps.push_back(std::move(plan_step));
    }
    return steps;
}

}  // namespace providers
