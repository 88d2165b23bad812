#include "accounts/check.h"

#include "accounts/api_key.h"
#include "accounts/identity.h"
#include "accounts/methods.h"
#include "accounts/record.h"
#include "base/failure.h"
#include "base/time.h"
#include "store/records.h"

namespace accounts {

using store::Table;

namespace {

constexpr const char* account_not_found = "Account not found";

struct StoredAccount {
    Json account;
    std::optional<std::string> key;
};

StoredAccount read(store::Connection& db, const std::string& id) {
    const store::Record account = load_record_strict(db, Table::accounts, id);
    if (!account) throw Failure{account_not_found};
    return {*account, method_of(*account).key ? load_api_key(db, id) : std::nullopt};
}

Json discover(const Accounts& accounts, const StoredAccount& stored, const std::stop_token& stop) {
    const auto entry = accounts.discover_by_method.find(std::string{base::text(stored.account, "method")});
    if (entry == accounts.discover_by_method.end()) throw Failure{"Unsupported account method"};
    return entry->second(stored.account, stored.key, stop);
}

void apply_failure(Json& account, const char* error_message) {
    account["status"] = "disconnected";
    account["diagnostics"] = error_message;
    account["capabilities"] = Json::array();
}

// Clears the mark that a run found the sign-in expired. If the account's program reports its own state, only
// refresh_account() may change that.
void clear_sign_in_expiry(store::Connection& db, const Json& account) {
    if (method_of(account).reports) return;
    const store::Record known = load_record(db, Table::settings, observation_id(account));
    if (known && base::text_equals(*known, "authStatus", "expired")) delete_observation(db, account);
}

void apply_answer(store::Connection& db, Json& account, const Json& answer) {
    save_observed_identity_email(account, base::member(answer, "identityEmail"));
    for (const char* name : {"status", "capabilities", "diagnostics"})
        account[name] = base::member(answer, name);
    if (method_of(account).models)
        for (const char* name : {"models", "modelEfforts", "remoteModels"})
            if (const Json& value = base::member(answer, name); !value.is_null()) account[name] = value;
    if (!base::text_equals(account, "status", "connected")) return;

    clear_sign_in_expiry(db, account);
    Json group = base::member(answer, "identityGroup");
    if (!group.is_string()) group = base::member(read_account_observation(db, account), "identityGroup");
    refresh_account_identity(db, account, group);
    if (base::text_equals(account, "status", "connected")) account["lastSuccess"] = base::now_seconds();
}

}  // namespace

Json check_account(store::Workspace& workspace, Accounts& accounts, const std::string& id) {
    const AccountLocks::Lock account_lock = accounts.locks.lock(id);
    const StoredAccount stored = read(*workspace.lock(), id);

    Json answer;
    std::string failure;
    try {
        answer = discover(accounts, stored, account_lock.stop());
    } catch (const Failure& error) {
        failure = error.what();
    }
    if (account_lock.stop().stop_requested())
        throw Failure{account_not_found};  // the account is being deleted

    const auto db = workspace.lock();
    StoredAccount current = read(*db, id);
    if (connection_fingerprint(current.account) != connection_fingerprint(stored.account) ||
        current.key != stored.key)
        throw Failure{
            "Account profile changed during its connection check. Check the new profile separately."};
    if (failure.empty()) {
        apply_answer(*db, current.account, answer);
    } else {
        apply_failure(current.account, failure.c_str());
    }
    save_record(*db, Table::accounts, current.account);
    return current.account;
}

void mark_sign_in_expired(store::Connection& db, std::string_view id) {
    const store::Record stored = load_record(db, Table::accounts, id);
    if (!stored || !base::text_equals(*stored, "status", "connected")) return;
    Json account = *stored;
    const store::Record earlier = load_record(db, Table::settings, observation_id(account));
    Json observation = earlier ? observation_if_current(*earlier, account) : Json();
    if (observation.is_null()) observation = Json::object();
    observation.update({{"id", observation_id(account)},
                        {"kind", "account-observation"},
                        {"accountId", account["id"]},
                        {"binding", connection_fingerprint(account)},
                        {"configuration", configuration_of(account)},
                        {"authStatus", "expired"},
                        {"signInExpiredAt", base::now_seconds()}});
    account["status"] = "disconnected";
    account["diagnostics"] = method_of(account).service
                                 ? "The service refused this key"
                                 : "Sign-in expired: renew the sign-in, then check the connection.";
    store::Savepoint savepoint{db, "sign_in_expired"};
    force_save_record(db, Table::settings, observation);
    save_record(db, Table::accounts, account);
    savepoint.release();
}

}  // namespace accounts
