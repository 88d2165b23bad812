#pragma once

#include <chrono>
#include <optional>
#include <string>

#include "base/json.h"
#include "net/http.h"

// How model services are asked whether an account works. See accounts::Discover.
namespace accounts {

// What proves the key to a service.
net::Headers provider_auth_headers(std::string_view provider, const std::string& key);

Json discover_service(const Json& account, const std::optional<std::string>& key,
                      std::chrono::milliseconds time = std::chrono::seconds{10});
Json discover_ollama(const Json& account, std::chrono::milliseconds time = std::chrono::seconds{5});
Json discover_zozeva();

// The Gemini models that a key of Google's AI Studio can use; null when the service does not tell.
Json list_gemini_models(const std::string& key);

}  // namespace accounts
