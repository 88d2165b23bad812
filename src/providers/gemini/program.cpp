#include "base/failure.h"
#include "platform/folders.h"
#include "providers/acp/acp.h"
#include "providers/agent_stream.h"
#include "providers/gemini/gemini.h"

namespace providers {

namespace {

std::string missing_message() {
    if (!platform::find_program("node", platform::search_path_with_node()))
        return "Node.js was not found. Install Node.js, then Gemini CLI.";
    return "Gemini CLI was not found. Install it with: npm install -g @google/gemini-cli";
}

Turn run_gemini(AgentRun& agent, const platform::Program& program, const AgentInput& input) {
    if (uses_gemini_acp(agent)) return acp::run_session(agent, program, input);
    return run_agent_stream(
        agent, base::or_fail("Failed to start official CLI", [&] { return platform::Child{program}; }),
        input);
}

}  // namespace

AgentProgram gemini_program() {
    return {.method = *accounts::find_method("gemini-cli"),
            .home = platform::gemini_home,
            .economy_model = [](const Json&) { return std::string{"flash"}; },
            .sign_in_hint = "Choose Login with Google, finish in the browser, then type /quit.",
            .discover = discover_gemini,
            .efforts = {"LOW", "", "HIGH", "HIGH", "HIGH", "HIGH"},
            .run_homes = "gemini-run-homes",
            .needs_single_text = true,
            .add_arguments = add_gemini_arguments,
            .read_event = read_gemini_event,
            .run_session = run_gemini,
            .missing_message = missing_message};
}

}  // namespace providers
