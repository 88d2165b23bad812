#pragma once

#include <chrono>
#include <optional>
#include <string>

#include "base/json.h"
#include "net/http.h"

// Checks of model services. The discover functions implement accounts::Discover.
namespace accounts {

// Returns the headers that authenticate with the key.
net::Headers provider_auth_headers(std::string_view provider, const std::string& key);

// Sends a request to a model service. Fails with the message `unreachable` or `unreadable`. Redirects are not
// followed, so that only the given server receives the key.
net::Response ask_service(const net::Request& request, const char* unreachable, const char* unreadable);

// Whether the service rejects the key as unknown or no longer valid. Some services answer 400 instead of 401.
bool refuses_key(const net::Response& response);

// Returns what a paid service reports about a key: the rest of its limit or balance.
Json observe_service(const Json& account, const std::optional<std::string>& key, const std::stop_token& stop);

Json discover_service(const Json& account, const std::optional<std::string>& key,
                      const std::stop_token& stop = {},
                      std::chrono::milliseconds timeout = std::chrono::seconds{10});
Json discover_ollama(const Json& account, const std::stop_token& stop = {});
Json discover_zozeva();

// Returns the Gemini models that a key of Google AI Studio can use, null if the service doesn't tell. Fails
// if Google rejects the key.
Json list_gemini_models(const std::string& key, const std::stop_token& stop = {});

}  // namespace accounts
