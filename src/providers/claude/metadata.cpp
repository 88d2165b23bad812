// Account data from Claude Code, and renewal of its sign-in, both through the command /usage, which asks
// no model. Only that command detects whether the sign-in still works, so it comes before `auth status`.
#include "accounts/record.h"
#include "accounts/reports.h"
#include "base/failure.h"
#include "base/text.h"
#include "base/time.h"
#include "providers/agent_process.h"
#include "providers/claude/claude.h"
#include "providers/user_sign_in.h"

namespace providers {

namespace {

using accounts::short_text;
using platform::Outcome;
using Path = std::filesystem::path;

constexpr std::size_t max_output_bytes = 1 << 20;
constexpr const char* not_signed_in = "The selected Claude profile is not authenticated";

class Claude {
  public:
    Claude(const Path& profile_folder, const Json& account, const std::stop_token& stop)
        : profile_folder_(profile_folder),
          folder_(metadata_folder(profile_folder)),
          account_(with_recent_claude(profile_folder, account, stop)),
          stop_(stop) {}

    // Returns the answer of /usage. Fails with the reason if there is none.
    Json usage() const {
        Outcome outcome =
            ask_claude({"-p", "/usage", "--output-format", "json", "--no-session-persistence",
                        "--strict-mcp-config", "--mcp-config", R"({"mcpServers":{}})", "--tools", "",
                        "--settings", R"({"disableAllHooks":true})", "--setting-sources", ""},
                       "Cannot start official Claude sign-in renewal");
        Json answer = answer_of(outcome);
        if (outcome.status != 0 || !accounts::is_local_usage(answer))
            throw Failure{"Official Claude renewal did not complete as a local usage check"};
        return answer;
    }

    Json status() const {
        const Outcome outcome = ask_claude({"auth", "status"}, "Cannot query official Claude CLI");
        Json status = answer_of(outcome);
        if (base::member(status, "loggedIn") == false) throw Failure{not_signed_in, accounts::signed_out};
        if (outcome.status != 0) throw Failure{"Official Claude CLI did not report an authenticated profile"};
        if (status.is_null()) throw Failure{"Claude auth status is not structured in this CLI version"};
        if (!base::flag(status, "loggedIn")) throw Failure{not_signed_in, accounts::signed_out};
        return status;
    }

  private:
    // Time for the program to end by itself. If killed while renewing the sign-in, it would lose the new one,
    // and the old one would no longer be valid.
    static constexpr std::chrono::seconds finishing{10};

    Outcome ask_claude(const std::vector<std::string>& question, const char* failure) const {
        platform::Program program = prepare_agent(profile_folder_, account_);
        program.arguments.insert(program.arguments.end(), question.begin(), question.end());
        add_user_sign_in(program, account_);
        program.folder = folder_;
        program.grace_period = finishing;
        platform::Environment& environment = *program.environment;
        environment.erase("CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC");  // it would suppress the usage data
        for (const char* const name : {"DISABLE_AUTOUPDATER", "DISABLE_TELEMETRY", "DISABLE_ERROR_REPORTING"})
            environment[name] = "1";
        environment["TZ"] = "UTC";
        return base::or_fail(failure, [&] {
            return platform::run_program(
                program, {}, {.timeout = std::chrono::minutes{4}, .output = max_output_bytes, .stop = stop_});
        });
    }
    static Json answer_of(const Outcome& outcome) {
        return outcome.end_reason == Outcome::exited ? base::parse_json(outcome.output).value_or(Json{})
                                                     : Json{};
    }

    const Path& profile_folder_;
    Path folder_;
    Json account_;
    std::stop_token stop_;
};

Json limits_in(const Json& usage) {
    const std::string_view text = base::text(usage, "result");
    const std::int64_t now = base::now_seconds();
    Json session = accounts::parse_usage_limit_line(text, now, "Current session:", 300);
    Json week = accounts::parse_usage_limit_line(text, now, "Current week (all models):", 10080);
    // With an API key there are no limits, and the text says so in other words.
    if (session.is_null() && week.is_null()) throw Failure{"Claude returned no valid usage windows"};
    return Json::array({{{"id", "session"},
                         {"name", "5 h"},
                         {"primary", std::move(session)},
                         {"secondary", std::move(week)}}});
}

Json seconds_or_null(std::string_view date) {
    const auto seconds = base::parse_date_time(date);
    return seconds ? Json(*seconds) : Json{};
}

}  // namespace

Json observe_claude(const Path& profile_folder, const Json& account, const std::stop_token& stop) {
    const Claude claude{profile_folder, account, stop};
    Json limits;
    Json failure;
    try {
        limits = limits_in(claude.usage());
    } catch (const Failure& reason) {
        if (stop.stop_requested()) throw;  // the status isn't needed any more either
        failure = reason.what();
    }
    const Json status = claude.status();
    return {{"plan", short_text(status, "subscriptionType")},
            {"identityGroup", accounts::claude_identity_group(status)},
            {"identityEmail", short_text(status, "email")},
            {"limits", limits},
            {"limitsStatus", limits.is_null() ? "not-reported" : "reported"},
            {"limitsError", failure},
            {"models", Json::array()},
            {"modelCatalogStatus", "not-reported"},
            {"source",
             "Official Claude CLI auth status; quota requires verified local /usage (zero model turns)"},
            {"authMethod", short_text(status, "authMethod")},
            {"loginExpiresAt", seconds_or_null(base::text(status, "loginExpiresAt"))}};
}

}  // namespace providers
