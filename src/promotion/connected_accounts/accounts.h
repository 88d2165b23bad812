#pragma once

#include "promotion/connected_accounts/services.h"
#include "promotion/media_store.h"
#include "store/records.h"

// An account is a settings row with `service`, `name`, `projectId`, the user's app and its `tokens`. Each
// sign-in, and any other change of what the account stands for, sets a new `revision`. Approvals for an
// earlier revision have to be given again.
namespace connected_accounts {

inline constexpr std::string_view account_prefix = "promotion-account:";

// Fails if there is no such account, or if it belongs to a service other than the given one.
store::Record load_account(store::Connection& db, std::string_view id, std::string_view service = {});

App app_of(const Json& account);

// Saves the provider's response to a sign-in or a renewal. `account` is the record from before the request;
// fails if the user has signed in again since.
void save_tokens(store::Connection& db, const Json& account, const Json& reply);

// Returns the account through which a channel posts. Fails if it is no longer the one that the user approved.
store::Record account_of_channel(const promotion::WorkspaceAccess& workspace, const Json& channel);

// Functions for the page, which gets none of the accounts' secrets.
Json list_accounts(store::Connection& db);
Json save_account(store::Connection& db, const Json& requested);
Json disconnect(store::Connection& db, const Json& payload);

// Call after deleting a channel. Signs out of its account unless another channel uses it.
void sign_out_if_unused(store::Connection& db, const Json& channel);

// Call after deleting a project. Its channels remain without a project, because otherwise no agent could use
// them. As agents then reach them from every chat, each post needs approval. Its accounts are deleted unless
// a channel uses them, since no page would show them.
void unassign_project(store::Connection& db, std::string_view project);

Json create_channel(store::Connection& db, const Json& payload);  // which posts through the account
Json check_account(const promotion::WorkspaceAccess& workspace, std::string_view id);

// Asks the service who is signed in. Returns one or more of name, displayName, email, mail and sub.
Json fetch_identity(const promotion::WorkspaceAccess& workspace, const Json& account);

}  // namespace connected_accounts
