#include "accounts/refresh.h"

#include <cstdlib>

#include "accounts/api_key.h"
#include "accounts/identity.h"
#include "accounts/methods.h"
#include "accounts/models.h"
#include "accounts/observation.h"
#include "accounts/profile.h"
#include "accounts/record.h"
#include "accounts/services.h"
#include "base/background.h"
#include "base/either_stop.h"
#include "base/failure.h"
#include "base/time.h"
#include "store/records.h"

namespace accounts {

using store::Table;

namespace {

constexpr std::int64_t hour = 3600;

// Values of an observation's `program` while the program that reports the figures is not installed: its
// download is pending, or has failed with the reason in `error`.
constexpr const char* program_is_coming = "coming";
constexpr const char* program_is_missing = "missing";

struct Known {
    Json account;
    std::optional<std::string> key;
    Json observation;  // null if there is none for the current configuration
};

Known read(store::Connection& db, const std::string& id) {
    const store::Record account = load_needed(db, Table::accounts, id);
    if (!account) throw Failure{"Account not found"};
    const store::Record observation = load_record(db, Table::settings, observation_id(*account));
    return {*account, method_of(*account).key ? load_api_key(db, id) : std::nullopt,
            observation ? keep_current_observation(*observation, *account) : Json{}};
}

// Returns the distance from now in seconds, so that a time in the future, from a clock that was ahead,
// doesn't stay fresh.
std::int64_t seconds_since(const Json& observation, const char* time) {
    return std::abs(base::now_seconds() - base::integer(observation, time));
}

// Returns the account's reporter, null if it has none. Antigravity connects like other agents (`acp`) but
// reports its limits in its own way.
const Reporter* find_reporter(const Accounts& accounts, const Json& account) {
    const auto found = accounts.reporters.find(
        is_antigravity_account(account) ? "antigravity" : std::string{base::text(account, "method")});
    return found == accounts.reporters.end() ? nullptr : &found->second;
}

// Answer of the program or service, or the reason why there is none.
struct Told {
    Json answer;
    std::string failure;
    std::string_view kind;  // kind of the failure
};

Told ask(const Reporter* reporter, const Known& known, const std::stop_token& stop) {
    if (!reporter) return {nullptr, "Metadata refresh currently supports Codex and Claude Code only", ""};
    std::stop_source ending;
    std::atomic<bool> is_late = false;
    try {
        const std::stop_callback with_the_app{stop, [&] { ending.request_stop(); }};
        const std::jthread clock{[&](const std::stop_token& answered) {
            if (!base::wait(reporter->time, answered)) return;
            is_late = true;
            ending.request_stop();
        }};
        return {reporter->ask(known.account, known.key, ending.get_token()), "", ""};
    } catch (const Failure& failure) {
        if (stop.stop_requested()) throw;
        if (is_late) return {nullptr, "Official metadata request timed out", ""};
        return {nullptr, failure.what(), failure.kind};
    }
}

// Whether the limits are missing because the sign-in has expired. Some programs report everything else all
// the same.
bool lacks_sign_in(const Json& answer) {
    return base::text(answer, "limitsError").find("(HTTP 401)") != std::string_view::npos;
}

Json observation_of(const Known& known, const Told& told, bool has_expired) {
    const std::int64_t now = base::now_seconds();
    const bool is_told = told.failure.empty();
    Json observation = is_told ? told.answer : known.observation;
    if (observation.is_null())
        observation = {{"plan", nullptr}, {"limits", Json::array()}, {"models", Json::array()}};
    if (is_told)
        observation["observedAt"] = now;
    else
        observation["error"] = told.failure;
    observation.erase("program");
    if (told.kind == lacks_program) observation["program"] = program_is_coming;
    observation["status"] = is_told ? "reported" : "unavailable";
    observation["authStatus"] = has_expired ? "expired" : is_told ? "reported" : "unknown";
    carry_forward_usage_limits(observation, known.observation);

    observation["id"] = observation_id(known.account);
    observation["kind"] = "account-observation";
    observation["accountId"] = base::member(known.account, "id");
    observation["binding"] = connection_fingerprint(known.account);
    observation["lastAttemptAt"] = now;
    observation["configuration"] = configuration_of(known.account);
    return observation;
}

// Returns the observed identity group. Null if it is partial and the account is already verified, because a
// partial identity would look like a different one.
Json identity_in(const Json& observation, const Json& account) {
    const bool is_verified =
        base::is_text(account, "verifiedIdentityBinding", connection_fingerprint(account)) &&
        base::optional_text(account, "verifiedIdentityGroup");
    if (is_verified && base::flag(observation, "identityIsPartial")) return nullptr;
    return base::member(observation, "identityGroup");
}

Json refresh_held(store::Workspace& workspace, const Accounts& accounts, const std::string& id, bool force,
                  const std::stop_token& stop) {
    constexpr std::int64_t fresh = 60;
    constexpr std::int64_t fresh_when_forced = 5;
    const Known known = read(*workspace.lock(), id);
    validate_account_profile(known.account);
    if (!known.observation.is_null() &&
        seconds_since(known.observation, "lastAttemptAt") < (force ? fresh_when_forced : fresh))
        return known.observation;
    const Reporter* const reporter = find_reporter(accounts, known.account);
    const Told told = ask(reporter, known, stop);
    const bool has_expired =
        reporter && reporter->finds_expiry && (told.kind == signed_out || lacks_sign_in(told.answer));

    const auto db = workspace.lock();
    const Known now = read(*db, id);
    if (now.account != known.account || now.key != known.key)
        throw Failure{"Account configuration changed during refresh; retry"};
    Json observation = observation_of(known, told, has_expired);
    save_anew(*db, Table::settings, observation);
    if (told.kind == lacks_program) accounts.note_missing_program();
    Json account = build_connected_account(known.account, observation);
    if (account.is_null()) return observation;

    save_observed_identity_email(account, base::member(observation, "identityEmail"));
    refresh_account_identity(*db, account, identity_in(observation, account));
    save_record(*db, Table::accounts, account);
    observation["connectionStatus"] = base::member(account, "status");
    observation["connectionDiagnostics"] = base::member(account, "diagnostics");
    observation["duplicateOf"] = base::member(account, "duplicateOf");
    return observation;
}

Names fetch_models(const Known& known, const std::stop_token& stop) {
    const Method& method = method_of(known.account);
    const Json models = method.service
                            ? base::member(discover_service(known.account, known.key, stop), "models")
                        : known.key ? list_gemini_models(*known.key, stop)
                                    : Json{};
    return models.is_array() ? models.get<Names>() : Names{};
}

// Updates the model list of a service, so that new models appear without a check by the user.
void refresh_models(store::Workspace& workspace, const std::string& id, const std::stop_token& stop) {
    const Known known = read(*workspace.lock(), id);
    const Names fetched = fetch_models(known, stop);
    if (fetched.empty()) return;

    const auto db = workspace.lock();
    Known now = read(*db, id);
    if (connection_fingerprint(now.account) != connection_fingerprint(known.account) || now.key != known.key)
        return;
    const Json models = order_models_by_saved_list(base::member(now.account, "models"), fetched);
    if (now.account["models"] == models) return;
    now.account["models"] = models;
    save_record(*db, Table::accounts, now.account);
}

bool is_connected(const Json& account) {
    return base::is_text(account, "status", "connected");
}

void keep_up(store::Workspace& workspace, Accounts& accounts, const std::string& id,
             const std::stop_token& stop) {
    const BusyAccounts::Permit permit = accounts.busy.try_take(id);
    if (!permit) return;
    const base::EitherStop ending{permit.stop(), stop};
    const Known known = read(*workspace.lock(), id);
    if (!is_connected(known.account)) return;
    const Method& method = method_of(known.account);
    std::int64_t& models_at = accounts.models_asked[id];
    if (method.key && method.models && std::abs(base::now_seconds() - models_at) >= hour) {
        models_at = base::now_seconds();
        refresh_models(workspace, id, ending.token());
    }
    if (!method.service && find_reporter(accounts, known.account) &&
        seconds_since(known.observation, "lastAttemptAt") >= hour)
        refresh_held(workspace, accounts, id, false, ending.token());
}

void note_program_that_did_not_come(store::Connection& db, const Json& account, const char* why) {
    const store::Record known = load_record(db, Table::settings, observation_id(account));
    // The user may have updated their program in the meantime.
    if (!known || !base::is_text(*known, "program", program_is_coming)) return;
    Json observation = *known;
    observation["program"] = program_is_missing;
    observation["error"] = why;
    save_anew(db, Table::settings, observation);
}

bool fetch_missing_program(store::Workspace& workspace, Accounts& accounts, const std::string& id,
                           const std::stop_token& stop) {
    const base::EitherStop ending{accounts.busy.stop_of(id), stop};
    const Known known = read(*workspace.lock(), id);
    const Reporter* const reporter = find_reporter(accounts, known.account);
    if (!base::is_text(known.observation, "program", program_is_coming) || !reporter || !reporter->fetch)
        return false;
    try {
        reporter->fetch(ending.token());
    } catch (const Failure& failure) {
        if (ending.token().stop_requested()) throw;
        note_program_that_did_not_come(*workspace.lock(), known.account, failure.what());
        return true;
    }
    ask_in_next_round(*workspace.lock(), id);  // in case the account is busy now
    const BusyAccounts::Permit permit = accounts.busy.try_take(id);
    if (permit && !ending.token().stop_requested())
        refresh_held(workspace, accounts, id, true, ending.token());
    return true;
}

// Calls `work` for each account. A failure doesn't affect the others.
void for_each_account(store::Workspace& workspace, const std::stop_token& stop,
                      const std::function<void(const std::string& id)>& work) {
    const std::vector<std::string> ids = find_ids(*workspace.lock(), Table::accounts, {});
    for (const std::string& id : ids) {
        if (stop.stop_requested()) return;
        try {
            work(id);
        } catch (const Failure&) {
            // The next round tries again. Checks requested by the user report their failure.
        }
    }
}

}  // namespace

Json refresh_account(store::Workspace& workspace, Accounts& accounts, const std::string& id, bool force,
                     const std::stop_token& stop) {
    const BusyAccounts::Permit permit = accounts.busy.take(id);
    const base::EitherStop ending{permit.stop(), stop};
    return refresh_held(workspace, accounts, id, force, ending.token());
}

void ask_in_next_round(store::Connection& db, std::string_view id) {
    const store::Record known = load_record(db, Table::settings, observation_id({{"id", id}}));
    if (!known) return;
    Json observation = *known;
    observation.erase("lastAttemptAt");
    save_anew(db, Table::settings, observation);
}

void keep_accounts_up(store::Workspace& workspace, Accounts& accounts, const std::stop_token& stop) {
    for_each_account(workspace, stop, [&](const std::string& id) { keep_up(workspace, accounts, id, stop); });
}

bool fetch_missing_programs(store::Workspace& workspace, Accounts& accounts, const std::stop_token& stop) {
    bool has_news = false;
    for_each_account(workspace, stop, [&](const std::string& id) {
        if (fetch_missing_program(workspace, accounts, id, stop)) has_news = true;
    });
    return has_news;
}

}  // namespace accounts
