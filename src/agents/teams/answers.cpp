#include "agents/teams/answers.h"

#include <algorithm>

#include "agents/teams/record.h"
#include "base/failure.h"
#include "base/text.h"

namespace teams {

namespace {

constexpr std::string_view returns_mark = "```tavrel-returns";
constexpr std::string_view fence = "```";
constexpr std::size_t most_assignment = 12'000;
constexpr std::size_t most_note = 6000;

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
            return base::read_json(text.substr(0, i + 1));
        }
    }
    return std::nullopt;
}

// Whether the entry refers to this worker. Agents sometimes give the name instead of the id.
bool is_meant(const Json& worker, const Json& entry) {
    const Json& id = base::member(entry, "agentId");
    if (agent_id(worker) == id) return true;
    return id.is_null() && base::member(base::member(worker, "agent"), "name") == base::member(entry, "name");
}

bool has(const std::vector<Assignment>& list, std::size_t worker) {
    return std::ranges::count(list, worker, &Assignment::worker) > 0;
}

}  // namespace

Plan read_plan(std::string_view answer, const Json& workers) {
    const std::size_t start = answer.find('{');
    if (start == std::string_view::npos) throw Failure{"Lead did not return assignment JSON"};
    auto json = read_first_value(answer.substr(start));
    if (!json) throw Failure{"Lead did not return valid assignment JSON. No workers started."};
    Plan plan{.alone = base::flag(*json, "alone"), .json = std::move(*json)};
    if (plan.alone) return plan;

    const Json& assignments = base::array(plan.json, "assignments");
    if (assignments.empty()) throw Failure{"The lead assigned no work"};
    for (const Json& assignment : assignments) {
        const auto worker = std::ranges::find_if(workers, [&](const Json& one) {
            return agent_id(one).is_string() && agent_id(one) == base::member(assignment, "agentId");
        });
        const auto index = static_cast<std::size_t>(worker - workers.begin());
        if (worker == workers.end() || has(plan.assignments, index))
            throw Failure{"Unexpected or duplicate worker in lead plan"};
        const std::string_view task = base::text(assignment, "task");
        if (base::trim(task).empty() || base::count_characters(task) > most_assignment)
            throw Failure{"Worker assignment must contain 1–12000 characters"};
        plan.assignments.push_back({index, std::string{task}});
    }
    return plan;
}

std::vector<Assignment> read_returns(std::string_view answer, const Json& workers) {
    std::vector<Assignment> returns;
    const std::size_t mark = answer.find(returns_mark);
    if (mark == std::string_view::npos) return returns;
    const auto list = read_first_value(base::trim_start(answer.substr(mark + returns_mark.size())));
    if (!list || !list->is_array()) return returns;
    for (const Json& entry : *list) {
        const auto worker =
            std::ranges::find_if(workers, [&](const Json& one) { return is_meant(one, entry); });
        const auto index = static_cast<std::size_t>(worker - workers.begin());
        const std::string note = base::shorten(base::trim(base::text(entry, "note")), most_note);
        if (worker == workers.end() || note.empty() || has(returns, index)) continue;
        returns.push_back({index, note});
    }
    return returns;
}

std::string without_returns(std::string_view answer) {
    const std::size_t mark = answer.find(returns_mark);
    if (mark == std::string_view::npos) return std::string{answer};
    std::string rest{answer.substr(0, mark)};
    const std::size_t end = answer.find(fence, mark + returns_mark.size());
    if (end != std::string_view::npos) rest.append(answer.substr(end + fence.size()));
    return std::string{base::trim(rest)};
}

std::string words_for_person(std::string_view stage, std::string_view answer) {
    if (stage == stage::worker) return {};
    if (stage != stage::planning) return without_returns(answer);
    const std::size_t start = std::min(answer.find('{'), answer.size());
    const Json plan = read_first_value(answer.substr(start)).value_or(nullptr);
    return base::flag(plan, "alone") ? std::string{base::text(plan, "answer")} : std::string{};
}

}  // namespace teams
