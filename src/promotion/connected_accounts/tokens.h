#pragma once

#include "promotion/connected_accounts/accounts.h"

// Access tokens for requests. A token that expires within a minute is renewed first, by one caller at a time
// across all processes, because some providers accept each refresh token only once.
namespace connected_accounts {

std::string token_of_account(const promotion::WorkspaceAccess& workspace, const Json& account);

// For channels of X and TikTok, which contain the keys of the user's app instead of an account.
std::string token_of_channel(const promotion::WorkspaceAccess& workspace, const Json& channel);

// Returns the app for signing in to such a channel, which is given as the page sends it. Fails if the channel
// could not be saved after the sign-in.
App app_of_channel(store::Connection& db, const Json& channel);

// Saves the channel with the provider's response to the sign-in.
void save_signed_in_channel(store::Connection& db, Json channel, const Json& reply);

}  // namespace connected_accounts
