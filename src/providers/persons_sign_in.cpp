#include "providers/persons_sign_in.h"

#include "providers/agent_process.h"
#include "providers/agent_programs.h"

namespace providers {

void bring_persons_sign_in(platform::Program& start, const Json& account) {
    const AgentProgram* const program = find_agent_program(base::text(account, "method"));
    if (program && program->bring_sign_in && base::is_text(account, "profile", "default"))
        program->bring_sign_in(start, agent_home({}, account));
}

}  // namespace providers
