#pragma once

#include "promotion/connected/services.h"
#include "promotion/media_store.h"
#include "store/records.h"

// An account is a settings row with its `service`, `name`, `projectId`, the person's app and its `tokens`.
// Each sign-in, and whatever else makes it stand for something else, gives it another `revision`: what was
// approved with the one before has to be approved anew.
namespace connected {

inline constexpr std::string_view account_prefix = "promotion-account:";

// Fails when there is none, or when it belongs to another service than the one that is named.
store::Record load_account(store::Connection& db, std::string_view id, std::string_view service = {});

App app_of(const Json& account);

// What the provider said to a sign-in or a renewal. `account` as it was when that began: fails when it has
// been signed in to anew since.
void save_tokens(store::Connection& db, const Json& account, const Json& reply);

// The account that a channel posts through, if it is still the one that the person approved for it.
store::Record account_of_channel(const promotion::Library& library, const Json& channel);

// What the page does with accounts; it sees none of their keys.
Json list_accounts(store::Connection& db);
Json save_account(store::Connection& db, const Json& wanted);
Json disconnect(store::Connection& db, const Json& payload);

// The channel is gone. The sign-in behind it ends, unless another one posts through it.
void leave_channel(store::Connection& db, const Json& channel);

// The project is gone. Its channels belong to none from then on, else no agent could write for them; as
// agents reach them from every chat now, each post is asked about. Other accounts go: no page would show
// them.
void leave_project(store::Connection& db, std::string_view project);

Json create_channel(store::Connection& db, const Json& payload);  // that posts through the account
Json check_account(const promotion::Library& library, std::string_view id);

// Who the service says it is: one or more of name, displayName, email, mail, sub.
Json ask_identity(const promotion::Library& library, const Json& account);

}  // namespace connected
