#include "accounts/identity.h"

#include <algorithm>

#include "accounts/record.h"
#include "base/failure.h"
#include "base/text.h"
#include "base/time.h"
#include "store/records.h"

namespace accounts {

using store::Record;
using store::Table;

namespace {

bool is_connected(const Json& account) {
    return base::text_equals(account, "status", "connected");
}

bool is_verified(const Json& account) {
    return base::text_equals(account, "verifiedIdentityBinding", connection_fingerprint(account));
}

bool was_observed(store::Connection& db, const Json& account, std::string_view group) {
    return base::text_equals(read_account_observation(db, account), "identityGroup", group);
}

bool has_identity(store::Connection& db, const Json& account, std::string_view group) {
    if (!is_connected(account)) return false;
    return (is_verified(account) && base::text_equals(account, "verifiedIdentityGroup", group)) ||
           was_observed(db, account, group);
}

// Whether the account had the identity before this refresh. The observation may come from the refresh itself,
// so it only counts for an account that was never verified.
bool had_identity_before(store::Connection& db, const Json& account, std::string_view group) {
    if (!is_connected(account)) return false;
    return is_verified(account) ? base::text_equals(account, "verifiedIdentityGroup", group)
                                : was_observed(db, account, group);
}

void mark_duplicate_account(Json& account, const Json& holder) {
    account["status"] = "not-configured";
    account["capabilities"] = Json::array();
    account["duplicateOf"] = base::member(holder, "id");
    account["diagnostics"] = "This provider account is already connected as " +
                             std::string{base::text(holder, "alias", "another account")} +
                             ". Use that connection or sign in with a different account.";
}

// Handles a check without an identity: a known duplicate stays one while the other account is connected.
void keep_known_duplicate(store::Connection& db, Json& account) {
    if (const auto other = base::optional_text(account, "duplicateOf")) {
        const Record holder = load_record(db, Table::accounts, *other);
        if (holder && is_connected(*holder)) return mark_duplicate_account(account, *holder);
    }
    account["duplicateOf"] = nullptr;
}

void delete_data_of_previous_identity(store::Connection& db, const Json& account, std::string_view group) {
    if (!base::optional_text(account, "id")) throw Failure{"Missing account id"};
    const Record observation = load_record(db, Table::settings, observation_id(account));
    if (observation && !base::text_equals(*observation, "identityGroup", group))
        base::or_fail("Cannot invalidate previous identity reading",
                      [&] { delete_observation(db, account); });
    base::or_fail("Cannot invalidate previous identity limit",
                  [&] { force_delete_record(db, Table::settings, limit_id(account)); });
}

// Returns the connected account with the same method that has the identity, null if there is none. An account
// that already had the identity loses it only to one that was stored earlier.
Record find_holder(store::Connection& db, const Json& account, std::string_view group) {
    const std::vector<Record> all = load_records(db, Table::accounts);
    const Json& id = base::member(account, "id");
    const auto stored = std::find_if(all.begin(), all.end(),
                                     [&](const Record& other) { return base::member(*other, "id") == id; });
    const auto end = stored != all.end() && had_identity_before(db, **stored, group) ? stored : all.end();
    const auto found = std::find_if(all.begin(), end, [&](const Record& other) {
        return base::member(*other, "id") != id &&
               base::member(*other, "method") == base::member(account, "method") &&
               has_identity(db, *other, group);
    });
    return found == end ? nullptr : *found;
}

}  // namespace

void refresh_account_identity(store::Connection& db, Json& account, const Json& observed) {
    if (!observed.is_string() || observed.get_ref<const std::string&>().empty())
        return keep_known_duplicate(db, account);
    const std::string group = observed;

    std::string previous{base::text(account, "verifiedIdentityGroup")};
    if (previous.empty()) previous = base::text(read_account_observation(db, account), "identityGroup");
    if (!previous.empty() && previous != group) delete_data_of_previous_identity(db, account, group);

    const Record holder = find_holder(db, account, group);
    account["verifiedIdentityGroup"] = group;
    account["verifiedIdentityBinding"] = connection_fingerprint(account);
    if (holder) return mark_duplicate_account(account, *holder);
    account["duplicateOf"] = nullptr;
}

void save_observed_identity_email(Json& account, const Json& email) {
    if (!email.is_string()) return;
    const std::string address{base::trim(email.get_ref<const std::string&>())};
    if (address.size() >= 255 || address.find('@') == std::string::npos) return;
    for (std::string_view rest = address; !rest.empty();)
        if (base::is_control(base::next_character(rest))) return;
    account["identityEmail"] = address;
    account["identityEmailObservedAt"] = base::now_seconds();
    account["identityEmailConfiguration"] = configuration_of(account);
}

}  // namespace accounts
