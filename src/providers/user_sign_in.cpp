#include "providers/user_sign_in.h"

#include "providers/agent_process.h"
#include "providers/agent_programs.h"

namespace providers {

void add_user_sign_in(platform::Program& start, const Json& account) {
    const AgentProgram* const program = find_agent_program(base::text(account, "method"));
    if (program && program->add_sign_in && base::text_equals(account, "profile", "default"))
        program->add_sign_in(start, agent_home({}, account));
}

}  // namespace providers
