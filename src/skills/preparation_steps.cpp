#include "skills/preparation_steps.h"

#include "base/failure.h"
#include "skills/bindings.h"
#include "skills/library.h"
#include "skills/staged_packages.h"
#include "store/rights.h"
#include "store/task_members.h"

namespace skills {

namespace {

BindingTarget binding_target(const runs::Preparation& preparation) {
    return {preparation.request.agent, std::string{preparation.project()}};
}

}  // namespace

void add_reviewed_texts(runs::Preparation& preparation) {
    environments::Instructions reviewed = environments::load_instructions(
        preparation.db, *preparation.route.account, binding_target(preparation));
    if (reviewed.list.empty()) return;
    preparation.add_context(reviewed.text);
    preparation.task["environmentBindings"] = std::move(reviewed.list);
}

void add_packages(runs::Preparation& preparation) {
    Json packages = Json::array();
    for (const store::Record& package :
         packages_for(preparation.db, *preparation.route.account, binding_target(preparation)))
        packages.push_back(*package);
    if (packages.empty()) return;
    if (store::may_change_files(store::rights_of_agent(*preparation.agent))) {
        throw Failure{
            "Reviewed skill packages are not available in work mode yet. Put the instructions in the agent's "
            "personality, or use a read-only agent."};
    }
    if (store::reads_project(preparation.task)) {
        throw Failure{
            "Native skills currently use a separate bounded skill workspace. Choose chat execution for this "
            "account."};
    }
    preparation.add_context("\n" + describe_packages(packages, preparation.method()));
    preparation.task[store::task::skill_packages] = std::move(packages);
}

void add_built_ins(runs::Preparation& preparation) {
    std::vector<std::string> chosen = selected_built_ins(*preparation.agent);
    if (!chosen.empty()) preparation.task["tavrelSkills"] = std::move(chosen);
}

}  // namespace skills
