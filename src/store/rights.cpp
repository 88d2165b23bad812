#include "store/rights.h"

#include <algorithm>

#include "store/task_members.h"

namespace store {

namespace {

constexpr std::string_view rising[] = {"read-only", "work", "ask", "full"};
static_assert(std::size(rising) == 1 + static_cast<std::size_t>(Rights::everything));

}  // namespace

Rights rights_of_agent(const Json& agent) {
    const auto found = std::ranges::find(rising, base::text(agent, "permission"));
    return found == std::end(rising) ? Rights::answers : static_cast<Rights>(found - std::begin(rising));
}

Rights rights_of_run(const Json& task) {
    if (!base::is_text(task, task::mode, "work")) return Rights::answers;
    const std::string_view access = base::text(task, task::access, "folder");
    if (access == "folder") return Rights::files;
    return access == "full" ? Rights::everything : Rights::asks;
}

bool reads_project(const Json& task) {
    return base::is_text(task, task::mode, "project-read");
}

bool only_answers(const Json& task) {
    return base::is_text(task, task::mode, "chat");
}

std::string_view word_of_agent(Rights rights) {
    return rising[static_cast<int>(rights)];
}

std::string_view word_of_run(Rights rights) {
    return may_leave_its_folder(rights) ? word_of_agent(rights) : "folder";
}

}  // namespace store
