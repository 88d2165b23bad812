#include "providers/sign_in_status.h"

#include "accounts/record.h"
#include "base/failure.h"
#include "providers/agent_process.h"
#include "providers/agent_programs.h"

namespace providers {

namespace {

using platform::Outcome;

Outcome run_status_command(platform::Program program, const std::vector<std::string>& arguments,
                           const std::stop_token& stop, std::chrono::milliseconds timeout) {
    program.arguments.insert(program.arguments.end(), arguments.begin(), arguments.end());
    const Outcome outcome = base::or_fail("Cannot launch official CLI", [&] {
        return platform::run_program(program, {},
                                     {.timeout = timeout, .keep = platform::Limits::end, .stop = stop});
    });
    if (outcome.end_reason == Outcome::timed_out) throw Failure{"CLI status timed out"};
    return outcome;
}

}  // namespace

Json discover_sign_in(const std::filesystem::path& profile_folder, const Json& account,
                      const std::stop_token& stop, std::chrono::milliseconds timeout) {
    const AgentProgram* const program = find_agent_program(base::text(account, "method"));
    if (!program) throw Failure{"Unsupported account method"};
    const Outcome outcome =
        run_status_command(prepare_agent(profile_folder, account), program->status, stop, timeout);
    const Json status = base::parse_json(outcome.output).value_or(Json{});
    const bool signed_in =
        outcome.status == 0 && (!program->reports_identity || accounts::read_logged_in_flag(status));
    const auto is_needed = [&] {
        return !program->needs_sign_in || program->needs_sign_in(profile_folder, account, stop);
    };
    if (!signed_in && is_needed()) {
        return {{"status", "not-configured"},
                {"identityGroup", nullptr},
                {"identityEmail", nullptr},
                {"models", Json::array()},
                {"capabilities", Json::array()},
                {"diagnostics", "Sign in to this account profile using the official CLI."}};
    }
    return {
        {"status", "connected"},
        {"identityGroup", program->reports_identity ? accounts::claude_identity_group(status) : Json{}},
        {"identityEmail", base::member(status, "email")},
        {"models", Json::array()},
        {"capabilities", {"chat", "cancel"}},
        {"diagnostics",
         "Official CLI reports authenticated. Model catalog and subscription quota are not exposed by this "
         "check."}};
}

}  // namespace providers
