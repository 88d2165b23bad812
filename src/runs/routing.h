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
    bool has_chosen_model = false;  // the person set one for the role
};

// `account` is an id, or "auto" for the one that the user's preferences and the connected accounts give for
// this role. Accounts that can't do what is wanted, or don't keep to it, are passed by as long as others do.
// Fails with the sentence that says why there is none.
Route route_account(store::Connection& db, std::string_view role, std::string_view account,
                    std::string_view model, const accounts::Wanted& wanted = {});

// All to which "auto" can lead, in order of preference: those that do best what is wanted. Where none can,
// they tell what is missing.
std::vector<Route> automatic_routes(store::Connection& db, std::string_view role, std::string_view model,
                                    const accounts::Wanted& wanted);

// The account that an agent or a task names, as route_account() takes it.
std::string wished_account(const Json& record);

// Those to which "auto" can lead an agent that asks before it acts.
std::vector<std::string> accounts_for_asking(store::Connection& db);

inline constexpr const char* wrong_provider =
    "The selected model belongs to another provider. Choose this account's model or its official CLI "
    "default.";

// The cheapest model of an account, for work in the background; empty when it has none of its own.
std::string economy_model(const Json& account);

// Whether a model's name may be sent to an account of that connection method.
bool model_fits_method(std::string_view method, std::string_view model);

}  // namespace runs
