#pragma once

#include "promotion/connected/accounts.h"

// What signs a request in. A token that ends within a minute is renewed first, once for all who ask, in
// whichever process: some providers take each refresh token only once.
namespace connected {

std::string token_of_account(const promotion::Library& library, const Json& account);

// X and TikTok know channels by an app of the person's, too.
std::string token_of_channel(const promotion::Library& library, const Json& channel);

// Where the person signs in for such a channel, given as the page has it. Fails when it couldn't be saved
// afterwards.
App app_of_channel(store::Connection& db, const Json& channel);

// Saves the channel with what the provider said to that sign-in.
void save_signed_in_channel(store::Connection& db, Json channel, const Json& reply);

}  // namespace connected
