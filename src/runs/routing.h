#pragma once

#include <string>
#include <string_view>

#include "store/connection.h"

namespace runs {

// The account and model that serve a request.
struct Route {
    store::Record account;
    std::string model;   // empty: the account's own default
    std::string reason;  // shown to the user
};

// `account` is an id, or "auto" for the one that the user's preferences and the connected accounts give for
// this role, if there is one for a request with files. Fails with the sentence that says why there is none.
Route route_account(store::Connection& db, std::string_view role, std::string_view account,
                    std::string_view model, bool has_files = false);

inline constexpr const char* wrong_provider =
    "The selected model belongs to another provider. Choose this account's model or its official CLI "
    "default.";

// The cheapest model of an account, for work in the background; empty when it has none of its own.
std::string economy_model(const Json& account);

// Whether a model's name may be sent to an account of that connection method.
bool model_fits_method(std::string_view method, std::string_view model);

}  // namespace runs
