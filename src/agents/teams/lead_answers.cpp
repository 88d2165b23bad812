#include "agents/teams/lead_answers.h"

#include <algorithm>

#include "agents/teams/record.h"
#include "base/failure.h"
#include "base/text.h"

namespace teams {

namespace {

constexpr std::string_view returns_marker = "```tavrel-returns";
constexpr std::string_view fence = "```";
constexpr std::size_t max_assignment_length = 12'000;
constexpr std::size_t max_note_length = 6000;

// Parses the object or array at the beginning of the text and ignores what follows.
std::optional<Json> read_first_value(std::string_view text) {
    int depth = 0;
    bool is_quoted = false;
    for (std::size_t i = 0; i < text.size(); ++i) {
        const char c = text[i];
        if (is_quoted) {
            if (c == '\\') ++i;
            is_quoted = c != '"';
        } else if (c == '"') {
            is_quoted = true;
        } else if (c == '{' || c == '[') {
            ++depth;
        } else if ((c == '}' || c == ']') && --depth <= 0) {
            return base::parse_json(text.substr(0, i + 1));
        }
    }
    return std::nullopt;
}

// Whether the entry refers to this worker. Agents sometimes give the name instead of the id.
bool refers_to_worker(const Json& worker, const Json& entry) {
    const Json& id = base::member(entry, "agentId");
    if (agent_id(worker) == id) return true;
    return id.is_null() && base::member(base::member(worker, "agent"), "name") == base::member(entry, "name");
}

bool has_assignment(const std::vector<Assignment>& list, std::size_t worker) {
    return std::ranges::count(list, worker, &Assignment::worker) > 0;
}

}  // namespace

Plan read_plan(std::string_view answer, const Json& workers) {
    const std::size_t start = answer.find('{');
    if (start == std::string_view::npos) throw Failure{"Lead did not return assignment JSON"};
    auto json = read_first_value(answer.substr(start));
    if (!json) throw Failure{"Lead did not return valid assignment JSON. No workers started."};
    Plan plan{.is_solo = base::flag(*json, "alone"), .json = std::move(*json)};
    if (plan.is_solo) return plan;

    const Json& assignments = base::array(plan.json, "assignments");
    if (assignments.empty()) throw Failure{"The lead assigned no work"};
    for (const Json& assignment : assignments) {
        const auto worker = std::ranges::find_if(workers, [&](const Json& one) {
            return agent_id(one).is_string() && agent_id(one) == base::member(assignment, "agentId");
        });
        const auto index = static_cast<std::size_t>(worker - workers.begin());
        if (worker == workers.end() || has_assignment(plan.assignments, index))
            throw Failure{"Unexpected or duplicate worker in lead plan"};
        const std::string_view task = base::text(assignment, "task");
        if (base::trim(task).empty() || base::count_characters(task) > max_assignment_length)
            throw Failure{"Worker assignment must contain 1–12000 characters"};
        plan.assignments.push_back({index, std::string{task}});
    }
    return plan;
}

std::vector<Assignment> read_returns(std::string_view answer, const Json& workers) {
    std::vector<Assignment> returns;
    const std::size_t marker = answer.find(returns_marker);
    if (marker == std::string_view::npos) return returns;
    const auto list = read_first_value(base::trim_start(answer.substr(marker + returns_marker.size())));
    if (!list || !list->is_array()) return returns;
    for (const Json& entry : *list) {
        const auto worker =
            std::ranges::find_if(workers, [&](const Json& one) { return refers_to_worker(one, entry); });
        const auto index = static_cast<std::size_t>(worker - workers.begin());
        const std::string note = base::shorten(base::trim(base::text(entry, "note")), max_note_length);
        if (worker == workers.end() || note.empty() || has_assignment(returns, index)) continue;
        returns.push_back({index, note});
    }
    return returns;
}

std::string remove_returns(std::string_view answer) {
    const std::size_t marker = answer.find(returns_marker);
    if (marker == std::string_view::npos) return std::string{answer};
    std::string rest{answer.substr(0, marker)};
    const std::size_t end = answer.find(fence, marker + returns_marker.size());
    if (end != std::string_view::npos) rest.append(answer.substr(end + fence.size()));
    return std::string{base::trim(rest)};
}

std::string text_for_user(std::string_view stage, std::string_view answer) {
    if (stage == stage::worker) return {};
    if (stage != stage::planning) return remove_returns(answer);
    const std::size_t start = std::min(answer.find('{'), answer.size());
    const Json plan = read_first_value(answer.substr(start)).value_or(nullptr);
    return base::flag(plan, "alone") ? std::string{base::text(plan, "answer")} : std::string{};
}

}  // namespace teams
