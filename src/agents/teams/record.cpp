#include "agents/teams/record.h"

#include <algorithm>
#include <fmt/core.h>

#include "base/text.h"
#include "store/rights.h"

namespace teams {

namespace {

const Json null_value;

}  // namespace

const Json& lead_of(const Json& run) {
    return base::member(base::member(run, "snapshot"), "lead");
}

const Json& workers_of(const Json& run) {
    return base::array(base::member(run, "snapshot"), "workers");
}

const Json& agent_id(const Json& member) {
    return base::member(base::member(member, "agent"), "id");
}

bool may_change_files(const Json& member) {
    return store::may_change_files(store::rights_of_agent(member));
}

std::size_t number(const Json& run, std::string_view key) {
    return static_cast<std::size_t>(std::max<std::int64_t>(0, base::integer(run, key)));
}

const Json& element_or_null(const Json& list, std::size_t index) {
    return list.is_array() && index < list.size() ? list[index] : null_value;
}

void add_once(Json& list, const Json& value) {
    if (std::ranges::find(list, value) == list.end()) list.push_back(value);
}

std::string join_worker_outputs(const Json& run) {
    std::string blocks;
    for (const Json& result : base::array(run, "workerOutputs")) {
        const std::string_view output = base::trim(base::text(result, "output"));
        if (output.empty()) continue;
        blocks += fmt::format("{}**{}**\n\n{}", blocks.empty() ? "" : "\n\n", base::text(result, "name", "?"),
                              output);
    }
    return blocks;
}

}  // namespace teams
