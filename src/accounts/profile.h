#pragma once

#include <string_view>

#include "base/json.h"
#include "net/url.h"

// Checks of an account record before it is saved or used. Each fails with the sentence that the user reads.
namespace accounts {

void validate_account_profile(const Json& account);

// Whether its models are on this computer: it answers without the internet.
bool answers_offline(const Json& account);

// Whether an account can have this `provider`.
bool is_provider(std::string_view name);

// The base address of an "api" account's service; its path ends with "/".
net::Url validate_provider_endpoint_url(const Json& account);

// The address of a model service that runs on this computer without any login, such as Ollama.
net::Url validate_local_endpoint(const Json& account);

}  // namespace accounts
