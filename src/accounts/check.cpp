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

constexpr const char* not_there = "Account not found";

struct Asked {
    Json account;
    std::optional<std::string> key;
};

Asked read(store::Connection& db, const std::string& id) {
    const store::Record account = load_needed(db, Table::accounts, id);
    if (!account) throw Failure{not_there};
    return {*account, method_of(*account).key ? load_api_key(db, id) : std::nullopt};
}

Json discover(const Accounts& accounts, const Asked& asked, const std::stop_token& stop) {
    const auto way = accounts.ways.find(std::string{base::text(asked.account, "method")});
    if (way == accounts.ways.end()) throw Failure{"Unsupported account method"};
    return way->second(asked.account, asked.key, stop);
}

void note_failure(Json& account, const char* sentence) {
    account["status"] = "disconnected";
    account["diagnostics"] = sentence;
    account["capabilities"] = Json::array();
}

// Forgets that a run found the sign-in expired. If the account's program reports its own state, only
// refresh_account() may change that.
void forget_expiry(store::Connection& db, const Json& account) {
    if (method_of(account).reports) return;
    const store::Record known = load_record(db, Table::settings, observation_id(account));
    if (known && base::is_text(*known, "authStatus", "expired")) forget_observation(db, account);
}

void note_answer(store::Connection& db, Json& account, const Json& answer) {
    save_observed_identity_email(account, base::member(answer, "identityEmail"));
    for (const char* name : {"status", "capabilities", "diagnostics"})
        account[name] = base::member(answer, name);
    if (method_of(account).models)
        for (const char* name : {"models", "modelEfforts", "remoteModels"})
            if (const Json& told = base::member(answer, name); !told.is_null()) account[name] = told;
    if (!base::is_text(account, "status", "connected")) return;

    forget_expiry(db, account);
    Json group = base::member(answer, "identityGroup");
    if (!group.is_string()) group = base::member(read_account_observation(db, account), "identityGroup");
    refresh_account_identity(db, account, group);
    if (base::is_text(account, "status", "connected")) account["lastSuccess"] = base::now_seconds();
}

}  // namespace

Json check_account(store::Workspace& workspace, Accounts& accounts, const std::string& id) {
    const BusyAccounts::Permit permit = accounts.busy.take(id);
    const Asked asked = read(*workspace.lock(), id);

    Json answer;
    std::string failure;
    try {
        answer = discover(accounts, asked, permit.stop());
    } catch (const Failure& told) {
        failure = told.what();
    }
    if (permit.stop().stop_requested()) throw Failure{not_there};  // the account is being deleted

    const auto db = workspace.lock();
    Asked now = read(*db, id);
    if (connection_fingerprint(now.account) != connection_fingerprint(asked.account) || now.key != asked.key)
        throw Failure{
            "Account profile changed during its connection check. Check the new profile separately."};
    if (failure.empty()) {
        note_answer(*db, now.account, answer);
    } else {
        note_failure(now.account, failure.c_str());
    }
    save_record(*db, Table::accounts, now.account);
    return now.account;
}

void note_expired_sign_in(store::Connection& db, std::string_view id) {
    const store::Record stored = load_record(db, Table::accounts, id);
    if (!stored || !base::is_text(*stored, "status", "connected")) return;
    Json account = *stored;
    const store::Record earlier = load_record(db, Table::settings, observation_id(account));
    Json observation = earlier ? keep_current_observation(*earlier, account) : Json();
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
    save_anew(db, Table::settings, observation);
    save_record(db, Table::accounts, account);
    savepoint.release();
}

}  // namespace accounts
