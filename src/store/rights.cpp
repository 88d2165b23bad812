#include "store/rights.h"

#include <algorithm>

#include "store/task_members.h"

namespace store {

Rights rights_of_agent(const Json& agent) {
    constexpr std::string_view rising[] = {"read-only", "work", "ask", "full"};
    const auto found = std::ranges::find(rising, base::text(agent, "permission"));
    return found == std::end(rising) ? Rights::answers : static_cast<Rights>(found - std::begin(rising));
}

Rights rights_of_run(const Json& task) {
    if (!base::is_text(task, task::mode, "work")) return Rights::answers;
    const std::string_view access = base::text(task, task::access, "folder");
    if (access == "folder") return Rights::files;
    return access == "full" ? Rights::everything : Rights::asks;
}

}  // namespace store
