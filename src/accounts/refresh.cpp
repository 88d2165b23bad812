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
#include "base/combined_stop.h"
#include "base/failure.h"
#include "base/time.h"
#include "store/records.h"

namespace accounts {

using store::Table;

namespace {

constexpr std::int64_t hour = 3600;

// Values of an observation's `program` while the program that reports the figures is not installed: its
// download is pending, or has failed with the reason in `error`.
constexpr const char* program_pending = "coming";
constexpr const char* program_missing = "missing";

struct StoredAccount {
    Json account;
    std::optional<std::string> key;
    Json observation;  // null if there is none for the current configuration
};

StoredAccount read(store::Connection& db, const std::string& id) {
    const store::Record account = load_record_strict(db, Table::accounts, id);
    if (!account) throw Failure{"Account not found"};
    const store::Record observation = load_record(db, Table::settings, observation_id(*account));
    return {*account, method_of(*account).key ? load_api_key(db, id) : std::nullopt,
            observation ? observation_if_current(*observation, *account) : Json{}};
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
struct ReporterAnswer {
    Json answer;
    std::string failure;
    std::string_view kind;  // kind of the failure
};

ReporterAnswer ask(const Reporter* reporter, const StoredAccount& stored, const std::stop_token& stop) {
    if (!reporter) return {nullptr, "Metadata refresh currently supports Codex and Claude Code only", ""};
    std::stop_source combined_stop;
    std::atomic<bool> has_timed_out = false;
    try {
        const std::stop_callback forward_stop{stop, [&] { combined_stop.request_stop(); }};
        const std::jthread timer{[&](const std::stop_token& answered) {
            if (!base::wait(reporter->timeout, answered)) return;
            has_timed_out = true;
            combined_stop.request_stop();
        }};
        return {reporter->ask(stored.account, stored.key, combined_stop.get_token()), "", ""};
    } catch (const Failure& failure) {
        if (stop.stop_requested()) throw;
        if (has_timed_out) return {nullptr, "Official metadata request timed out", ""};
        return {nullptr, failure.what(), failure.kind};
    }
}

// Whether the limits are missing because the sign-in has expired. Some programs report everything else all
// the same.
bool lacks_sign_in(const Json& answer) {
    return base::text(answer, "limitsError").find("(HTTP 401)") != std::string_view::npos;
}

Json observation_of(const StoredAccount& stored, const ReporterAnswer& reply, bool has_expired) {
    const std::int64_t now = base::now_seconds();
    const bool is_reported = reply.failure.empty();
    Json observation = is_reported ? reply.answer : stored.observation;
    if (observation.is_null())
        observation = {{"plan", nullptr}, {"limits", Json::array()}, {"models", Json::array()}};
    if (is_reported)
        observation["observedAt"] = now;
    else
        observation["error"] = reply.failure;
    observation.erase("program");
    if (reply.kind == lacks_program) observation["program"] = program_pending;
    observation["status"] = is_reported ? "reported" : "unavailable";
    observation["authStatus"] = has_expired ? "expired" : is_reported ? "reported" : "unknown";
    carry_forward_usage_limits(observation, stored.observation);

    observation["id"] = observation_id(stored.account);
    observation["kind"] = "account-observation";
    observation["accountId"] = base::member(stored.account, "id");
    observation["binding"] = connection_fingerprint(stored.account);
    observation["lastAttemptAt"] = now;
    observation["configuration"] = configuration_of(stored.account);
    return observation;
}

// Returns the observed identity group. Null if it is partial and the account is already verified, because a
// partial identity would look like a different one.
Json identity_in(const Json& observation, const Json& account) {
    const bool is_verified =
        base::text_equals(account, "verifiedIdentityBinding", connection_fingerprint(account)) &&
        base::optional_text(account, "verifiedIdentityGroup");
    if (is_verified && base::flag(observation, "identityIsPartial")) return nullptr;
    return base::member(observation, "identityGroup");
}

Json refresh_locked(store::Workspace& workspace, const Accounts& accounts, const std::string& id, bool force,
                    const std::stop_token& stop) {
    constexpr std::int64_t max_age = 60;
    constexpr std::int64_t max_age_when_forced = 5;
    const StoredAccount stored = read(*workspace.lock(), id);
    validate_account_profile(stored.account);
    if (!stored.observation.is_null() &&
        seconds_since(stored.observation, "lastAttemptAt") < (force ? max_age_when_forced : max_age))
        return stored.observation;
    const Reporter* const reporter = find_reporter(accounts, stored.account);
    const ReporterAnswer reply = ask(reporter, stored, stop);
    const bool has_expired =
        reporter && reporter->finds_expiry && (reply.kind == signed_out || lacks_sign_in(reply.answer));

    const auto db = workspace.lock();
    const StoredAccount current = read(*db, id);
    if (current.account != stored.account || current.key != stored.key)
        throw Failure{"Account configuration changed during refresh; retry"};
    Json observation = observation_of(stored, reply, has_expired);
    force_save_record(*db, Table::settings, observation);
    if (reply.kind == lacks_program) accounts.request_program_fetch();
    Json account = build_connected_account(stored.account, observation);
    if (account.is_null()) return observation;

    save_observed_identity_email(account, base::member(observation, "identityEmail"));
    refresh_account_identity(*db, account, identity_in(observation, account));
    save_record(*db, Table::accounts, account);
    observation["connectionStatus"] = base::member(account, "status");
    observation["connectionDiagnostics"] = base::member(account, "diagnostics");
    observation["duplicateOf"] = base::member(account, "duplicateOf");
    return observation;
}

Names fetch_models(const StoredAccount& stored, const std::stop_token& stop) {
    const Method& method = method_of(stored.account);
    const Json models = method.service
                            ? base::member(discover_service(stored.account, stored.key, stop), "models")
                        : stored.key ? list_gemini_models(*stored.key, stop)
                                     : Json{};
    return models.is_array() ? models.get<Names>() : Names{};
}

// Updates the model list of a service, so that new models appear without a check by the user.
void refresh_models(store::Workspace& workspace, const std::string& id, const std::stop_token& stop) {
    const StoredAccount stored = read(*workspace.lock(), id);
    const Names fetched = fetch_models(stored, stop);
    if (fetched.empty()) return;

    const auto db = workspace.lock();
    StoredAccount current = read(*db, id);
    if (connection_fingerprint(current.account) != connection_fingerprint(stored.account) ||
        current.key != stored.key)
        return;
    const Json models = order_models_by_saved_list(base::member(current.account, "models"), fetched);
    if (current.account["models"] == models) return;
    current.account["models"] = models;
    save_record(*db, Table::accounts, current.account);
}

bool is_connected(const Json& account) {
    return base::text_equals(account, "status", "connected");
}

void refresh_if_due(store::Workspace& workspace, Accounts& accounts, const std::string& id,
                    const std::stop_token& stop) {
    const AccountLocks::Lock account_lock = accounts.locks.try_lock(id);
    if (!account_lock) return;
    const base::CombinedStop combined_stop{account_lock.stop(), stop};
    const StoredAccount stored = read(*workspace.lock(), id);
    if (!is_connected(stored.account)) return;
    const Method& method = method_of(stored.account);
    std::int64_t& models_at = accounts.models_requested_at[id];
    if (method.key && method.models && std::abs(base::now_seconds() - models_at) >= hour) {
        models_at = base::now_seconds();
        refresh_models(workspace, id, combined_stop.token());
    }
    if (!method.service && find_reporter(accounts, stored.account) &&
        seconds_since(stored.observation, "lastAttemptAt") >= hour)
        refresh_locked(workspace, accounts, id, false, combined_stop.token());
}

void record_failed_download(store::Connection& db, const Json& account, const char* reason) {
    const store::Record stored = load_record(db, Table::settings, observation_id(account));
    // The user may have updated their program in the meantime.
    if (!stored || !base::text_equals(*stored, "program", program_pending)) return;
    Json observation = *stored;
    observation["program"] = program_missing;
    observation["error"] = reason;
    force_save_record(db, Table::settings, observation);
}

bool fetch_missing_program(store::Workspace& workspace, Accounts& accounts, const std::string& id,
                           const std::stop_token& stop) {
    const base::CombinedStop combined_stop{accounts.locks.stop_token_of(id), stop};
    const StoredAccount stored = read(*workspace.lock(), id);
    const Reporter* const reporter = find_reporter(accounts, stored.account);
    if (!base::text_equals(stored.observation, "program", program_pending) || !reporter ||
        !reporter->fetch_program)
        return false;
    try {
        reporter->fetch_program(combined_stop.token());
    } catch (const Failure& failure) {
        if (combined_stop.token().stop_requested()) throw;
        record_failed_download(*workspace.lock(), stored.account, failure.what());
        return true;
    }
    refresh_in_next_round(*workspace.lock(), id);  // in case the account is busy now
    const AccountLocks::Lock account_lock = accounts.locks.try_lock(id);
    if (account_lock && !combined_stop.token().stop_requested())
        refresh_locked(workspace, accounts, id, true, combined_stop.token());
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
    const AccountLocks::Lock account_lock = accounts.locks.lock(id);
    const base::CombinedStop combined_stop{account_lock.stop(), stop};
    return refresh_locked(workspace, accounts, id, force, combined_stop.token());
}

void refresh_in_next_round(store::Connection& db, std::string_view id) {
    const store::Record stored = load_record(db, Table::settings, observation_id({{"id", id}}));
    if (!stored) return;
    Json observation = *stored;
    observation.erase("lastAttemptAt");
    force_save_record(db, Table::settings, observation);
}

void refresh_due_accounts(store::Workspace& workspace, Accounts& accounts, const std::stop_token& stop) {
    for_each_account(workspace, stop,
                     [&](const std::string& id) { refresh_if_due(workspace, accounts, id, stop); });
}

bool fetch_missing_programs(store::Workspace& workspace, Accounts& accounts, const std::stop_token& stop) {
    bool has_changed = false;
    for_each_account(workspace, stop, [&](const std::string& id) {
        if (fetch_missing_program(workspace, accounts, id, stop)) has_changed = true;
    });
    return has_changed;
}

}  // namespace accounts
