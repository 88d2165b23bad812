#include "providers/antigravity.h"

#include <atomic>

#include "accounts/observation.h"
#include "accounts/reports.h"
#include "base/failure.h"
#include "base/time.h"
#include "platform/child.h"
#include "platform/folders.h"
#include "platform/login_shell.h"
#include "providers/agent_process.h"
#include "providers/agent_programs.h"

namespace providers {

namespace {

using platform::Outcome;
using Path = std::filesystem::path;

Path find_program() {
    if (const auto found = find_installed("agy")) return *found;
    throw Failure{"Antigravity CLI is not installed on this computer"};
}

// Starts an update in the background, at most once a day. Only recent versions report limits, and nobody may
// have started this program for weeks.
void update_once_a_day(platform::Program program) {
    constexpr std::int64_t day = 86400;
    static std::atomic<std::int64_t> last = 0;
    const std::int64_t now = base::now_seconds();
    std::int64_t before = last;
    if (now - before < day || !last.compare_exchange_strong(before, now)) return;
    program.arguments.push_back("update");
    try {
        platform::start_detached(program);
    } catch (const Failure&) {
        // Ignored: the installed version may be recent enough.
    }
}

}  // namespace

platform::Program antigravity_program() {
    platform::Environment environment = platform::user_environment();
    for (const char* const name : {"GEMINI_API_KEY", "GOOGLE_API_KEY"})
        environment.erase(name);
    return {.arguments = {find_program().string()}, .folder = {}, .environment = std::move(environment)};
}

Json observe_antigravity(const Path& profile_folder, const std::stop_token& stop) {
    constexpr const char* not_reported =
        "Antigravity CLI did not report its usage; update it and sign in again";
    platform::Program program = antigravity_program();
    program.folder = metadata_folder(profile_folder);
    (*program.environment)["AGY_CLI_DISABLE_AUTO_UPDATE"] = "true";
    update_once_a_day(program);

    program.arguments.insert(program.arguments.end(), {"usage", "--output-format", "json"});
    const Outcome outcome = base::or_fail("Cannot start Antigravity CLI",
                                          [&] { return platform::run_program(program, {}, {.stop = stop}); });
    if (outcome.end_reason == Outcome::output_too_long) throw Failure{"CLI metadata exceeded size limit"};
    const Json answer = base::parse_json(outcome.output).value_or(Json{});
    const Json& groups = base::member(base::member(base::member(answer, "command"), "data"), "groups");
    Json limits = accounts::read_quota_group_limits(groups);
    if (!accounts::has_usage_limits(limits)) throw Failure{not_reported};
    return {{"plan", nullptr},
            {"identityGroup", nullptr},
            {"identityEmail", nullptr},
            {"limits", std::move(limits)},
            {"limitsStatus", "reported"},
            {"models", Json::array()},
            {"modelCatalogStatus", "not-reported"},
            {"source", "Official Antigravity CLI usage command (no model request)"}};
}

}  // namespace providers
