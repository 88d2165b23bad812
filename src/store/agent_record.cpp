#include "store/agent_record.h"

namespace store {

std::string first_project(const Json& agent) {
    const Json& projects = base::array(agent, "projects");
    return !projects.empty() && projects[0].is_string() ? projects[0].get<std::string>() : "";
}

}  // namespace store
