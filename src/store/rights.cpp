#include "store/rights.h"

#include <algorithm>

#include "store/task_members.h"

namespace store {

namespace {

constexpr std::string_view permission_levels[] = {"read-only", "work", "ask", "full"};
static_assert(std::size(permission_levels) == 1 + static_cast<std::size_t>(Rights::everything));

}  // namespace

Rights rights_of_agent(const Json& agent) {
    const auto found = std::ranges::find(permission_levels, base::text(agent, "permission"));
    return found == std::end(permission_levels) ? Rights::answers
                                                : static_cast<Rights>(found - std::begin(permission_levels));
}

Rights rights_of_run(const Json& task) {
    if (!base::text_equals(task, task::mode, "work")) return Rights::answers;
    const std::string_view access = base::text(task, task::access, "folder");
    if (access == "folder") return Rights::files;
    return access == "full" ? Rights::everything : Rights::asks;
}

bool reads_project(const Json& task) {
    return base::text_equals(task, task::mode, "project-read");
}

bool only_answers(const Json& task) {
    return base::text_equals(task, task::mode, "chat");
}

std::string_view agent_permission_value(Rights rights) {
    return permission_levels[static_cast<int>(rights)];
}

std::string_view run_access_value(Rights rights) {
    return may_leave_its_folder(rights) ? agent_permission_value(rights) : "folder";
}

}  // namespace store
