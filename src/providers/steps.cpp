#include "providers/steps.h"

#include "base/text.h"

namespace providers {

namespace {

constexpr std::size_t longest_step = 160;
constexpr std::size_t most_steps = 30;

}  // namespace

Json make_step(std::string_view text, std::string_view status) {
    return {{"text", base::shorten(base::collapse(text), longest_step)}, {"status", status}};
}

Json shown_steps(const Json& arguments) {
    Json steps = Json::array();
    std::size_t seen = 0;
    for (const Json& step : base::array(arguments, "steps")) {
        if (++seen > most_steps) break;
        const std::string_view status = base::text(step, "status");
        const bool is_known = status == "in_progress" || status == "completed";
        Json made = make_step(base::text(step, "text"), is_known ? status : "pending");
        if (!base::text(made, "text").empty()) steps.push_back(std::move(made));
    }
    return steps;
}

}  // namespace providers
