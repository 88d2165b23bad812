#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "accounts/abilities.h"
#include "store/connection.h"

namespace runs {

// The account and model that serve a request.
struct Route {
    store::Record account;
    std::string model;              // empty: the account's own default
    std::string reason;             // shown to the user
    bool has_chosen_model = false;  // the user has set a model for the role
};

// Returns the account and model for a request. `account` is an id, or "auto" to choose by the user's
// preferences for this role and the connected accounts. Accounts that can't do what is required, or can't be
// restricted to it, are only used if there are no others. Throws with the reason if there is none.
Route route_account(store::Connection& db, std::string_view role, std::string_view account,
                    std::string_view model, const accounts::Requirements& requirements = {});

// Returns all routes from which "auto" chooses, in order of preference: those that fit best. If no account
// can do what is required, they show what is missing.
std::vector<Route> automatic_routes(store::Connection& db, std::string_view role, std::string_view model,
                                    const accounts::Requirements& requirements);

// Returns the account of an agent or task as route_account() takes it, "auto" if it has none.
std::string preferred_account(const Json& record);

// Returns the accounts from which "auto" chooses for an agent that asks before it acts.
std::vector<std::string> accounts_for_ask_mode(store::Connection& db);

inline constexpr const char* wrong_provider =
    "The selected model belongs to another provider. Choose this account's model or its official CLI "
    "default.";

// Returns the cheapest model of an account, for background work. Empty if its program has no such model.
std::string economy_model(const Json& account);

// Whether a model of this name may be sent to accounts with this connection method.
bool model_fits_method(std::string_view method, std::string_view model);

}  // namespace runs
