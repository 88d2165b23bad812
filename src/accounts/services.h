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

// One exchange with a model service; fails with one of the sentences. Redirects are not followed: whoever
// answers must be the one that was given the key.
net::Response ask_service(const net::Request& request, const char* unreachable, const char* unreadable);

// Whether the service doesn't know the key, or takes it no more. Some call that a bad request.
bool refuses_key(const net::Response& response);

// What a paid service tells of a key: what is left of its limit or balance.
Json observe_service(const Json& account, const std::optional<std::string>& key, const std::stop_token& stop);

Json discover_service(const Json& account, const std::optional<std::string>& key,
                      const std::stop_token& stop = {},
                      std::chrono::milliseconds time = std::chrono::seconds{10});
Json discover_ollama(const Json& account, const std::stop_token& stop = {});
Json discover_zozeva();

// The Gemini models that a key of Google's AI Studio can use; null when the service does not tell. Fails when
// Google refuses the key.
Json list_gemini_models(const std::string& key, const std::stop_token& stop = {});

}  // namespace accounts
