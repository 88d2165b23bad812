#include <algorithm>

#include "accounts/profile.h"
#include "accounts/record.h"
#include "accounts/services.h"
#include "base/failure.h"
#include "base/files.h"
#include "base/json_file.h"
#include "base/text.h"
#include "providers/agent_process.h"
#include "providers/gemini/gemini.h"

namespace providers {

namespace {

namespace fs = std::filesystem;

constexpr std::chrono::seconds probe_timeout{45};

Json identity_of(const Json& google_accounts) {
    const std::string email = base::lower(base::trim(base::text(google_accounts, "active")));
    if (email.empty()) return nullptr;
    return accounts::identity_group("gemini-cli", Json::array({email}));
}

// Whether Google refuses the account. It no longer accepts personal ones, which only an actual request
// reveals.
bool is_account_rejected(const fs::path& profile_folder, const Json& account, const std::stop_token& stop) {
    try {
        platform::Program program = prepare_agent(profile_folder, account);
        for (const char* const argument : {"-p", "Reply with OK", "--output-format", "json"})
            program.arguments.push_back(argument);
        (*program.environment)["GEMINI_CLI_TRUST_WORKSPACE"] = "true";
        program.folder = profile_folder / "gemini-check";
        base::make_private_folder(program.folder);
        const auto outcome = platform::run_program(
            program, {}, {.timeout = probe_timeout, .keep = platform::Limits::end, .stop = stop});
        if (outcome.end_reason != platform::Outcome::exited) return false;
        const std::string output = outcome.output + outcome.errors;
        return std::ranges::any_of(
            std::initializer_list<const char*>{
                "IneligibleTierError", "no longer supported for Gemini Code Assist", "UNSUPPORTED_CLIENT"},
            [&](const char* sign) { return output.find(sign) != std::string::npos; });
    } catch (const Failure&) {
        return false;
    }
}

}  // namespace

Json discover_gemini(const fs::path& profile_folder, const Json& account,
                     const std::optional<std::string>& key, const std::stop_token& stop) {
    find_program_of(account);
    const fs::path folder = agent_home(profile_folder, account) / ".gemini";
    std::error_code error;
    const bool is_signed_in = fs::is_regular_file(folder / "oauth_creds.json", error);
    if (!is_signed_in && !key) {
        return {
            {"status", "not-configured"},
            {"capabilities", Json::array()},
            {"diagnostics", "Sign in to Gemini CLI with Google, or enter an API key from Google AI Studio."}};
    }
    const Json google_accounts = key ? Json{} : base::read_json_file(folder / "google_accounts.json");
    Json answer = {{"status", "connected"},
                   {"identityGroup", identity_of(google_accounts)},
                   {"identityEmail", base::member(google_accounts, "active")},
                   {"capabilities", {"chat", "cancel"}},
                   {"diagnostics", is_signed_in ? "Gemini CLI is signed in with a Google account."
                                                : "Gemini CLI uses your API key from Google AI Studio."}};
    if (key) {
        const net::Url service = accounts::validate_provider_endpoint_url({{"provider", "gemini"}});
        answer["identityGroup"] = accounts::api_key_identity_group(service.text(), key);
        answer["models"] = accounts::list_gemini_models(*key, stop);
    } else if (is_account_rejected(profile_folder, account, stop)) {
        answer.update(
            {{"status", "unavailable"},
             {"models", Json::array()},
             {"capabilities", Json::array()},
             {"diagnostics",
              "Google no longer accepts Gemini CLI with a personal Google account (Gemini Code Assist for "
              "individuals); a Google AI Pro subscription does not change it. Connect Gemini with an API key "
              "from Google AI Studio instead."}});
    }
    return answer;
}

}  // namespace providers
