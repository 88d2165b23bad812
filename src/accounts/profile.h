#pragma once

#include <string_view>

#include "base/json.h"
#include "net/url.h"

// Validates account records before they are saved or used. Failures are messages for the user.
namespace accounts {

void validate_account_profile(const Json& account);

// Whether the account's models run on this computer, so that it works without the internet.
bool answers_offline(const Json& account);

// Whether accounts can have this `provider`.
bool is_provider(std::string_view name);

// Returns the base URL of an "api" account's service. Its path ends with "/".
net::Url validate_provider_endpoint_url(const Json& account);

// Returns the address of a model service on this computer that needs no login, such as Ollama.
net::Url validate_local_endpoint(const Json& account);

}  // namespace accounts
