#include "accounts/services.h"

#include <algorithm>

#include "accounts/models.h"
#include "accounts/profile.h"
#include "accounts/record.h"
#include "base/text.h"

namespace accounts {

using net::HttpFailure;

namespace {

constexpr std::size_t max_model_list_bytes = 4 << 20;

bool is_unreadable(const HttpFailure& failure) {
    return failure.reason == HttpFailure::too_large || failure.reason == HttpFailure::invalid_response;
}

net::Response ask(const net::Url& address, net::Headers headers, std::chrono::milliseconds timeout,
                  const std::stop_token& stop, const char* unreachable, const char* unreadable) {
    return ask_service({.url = address.text(),
                        .headers = std::move(headers),
                        .timeout = timeout,
                        .max_bytes = max_model_list_bytes,
                        .stop = stop},
                       unreachable, unreadable);
}

Json connected(const Json& models, const char* diagnostics = "Connected. Answers in chat only.") {
    return {{"status", "connected"},
            {"models", models},
            {"capabilities", {"chat"}},
            {"diagnostics", diagnostics}};
}

void check_key(const net::Response& response) {
    if (refuses_key(response) || response.status == 403) throw Failure{"The service refused this key"};
}

Json read_service_answer(const net::Response& response, std::string_view provider) {
    check_key(response);
    if (response.status == 404 || response.status == 405) {
        if (const auto models = builtin_model_list(provider)) return connected(*models);
        return connected(nullptr,
                         "Connected. This service does not list its models, so enter the model name.");
    }
    if (!response.is_success()) throw Failure{"The service answered " + std::to_string(response.status)};
    const auto body = base::parse_json(response.body);
    if (!body) throw Failure{"Invalid answer from the service"};
    Names models = parse_model_list_answer(*body);
    put_chat_models_first(models);
    return connected(models.empty() ? Json{} : Json(models));
}

}  // namespace

net::Response ask_service(const net::Request& request, const char* unreachable, const char* unreadable) {
    try {
        return net::send(request);
    } catch (const HttpFailure& failure) {
        throw Failure{is_unreadable(failure) ? unreadable : unreachable};
    }
}

bool refuses_key(const net::Response& response) {
    return response.status == 401 ||
           (response.status == 400 && base::lower(response.body).find("api key") != std::string::npos);
}

net::Headers provider_auth_headers(std::string_view provider, const std::string& key) {
    net::Headers headers{{"Authorization", "Bearer " + key}};
    if (provider == "anthropic-api") {
        headers.emplace_back("x-api-key", key);
        headers.emplace_back("anthropic-version", "2023-06-01");
    }
    return headers;
}

Json discover_service(const Json& account, const std::optional<std::string>& key, const std::stop_token& stop,
                      std::chrono::milliseconds timeout) {
    const net::Url service = validate_provider_endpoint_url(account);
    const auto address = net::parse_url("models", service);
    if (!address) throw Failure{"Invalid address"};
    const std::string_view provider = base::text(account, "provider");
    if (!key && provider != "local") throw Failure{"Enter the API key"};

    const net::Response response =
        ask(*address, key ? provider_auth_headers(provider, *key) : net::Headers{}, timeout, stop,
            "The service is unreachable", "Invalid answer from the service");
    Json answer = read_service_answer(response, provider);
    answer["identityGroup"] = api_key_identity_group(service.text(), key);
    return answer;
}

// Returns the models that Ollama forwards to its online service.
Names remote_models(const Json& catalog) {
    Names names;
    for (const Json& entry : catalog) {
        if (!base::text(entry, "remote_host").empty()) names.emplace_back(base::text(entry, "name"));
    }
    return names;
}

Json discover_ollama(const Json& account, const std::stop_token& stop) {
    const auto address = net::parse_url("/api/tags", validate_local_endpoint(account));
    if (!address) throw Failure{"Invalid endpoint"};
    const net::Response response = ask(*address, {}, std::chrono::seconds{5}, stop,
                                       "Local Ollama is unavailable", "Invalid Ollama model response");
    if (response.status >= 400) throw Failure{"Ollama rejected model discovery"};
    const auto body = base::parse_json(response.body);
    if (!body) throw Failure{"Invalid Ollama model response"};
    const Json& catalog = base::member(*body, "models");
    if (!catalog.is_array()) throw Failure{"No model catalog"};
    Names models = collect_name_members(catalog);
    put_chat_models_first(models);
    const Names remote = remote_models(catalog);
    // If the user chooses no model, the first one answers, and users of Ollama expect a local one.
    std::ranges::stable_partition(
        models, [&](const std::string& name) { return std::ranges::count(remote, name) == 0; });
    return {{"status", "connected"},
            {"models", models},
            {"remoteModels", remote},
            {"capabilities", {"chat", "stream", "cancel"}},
            {"diagnostics", "Ollama model discovery succeeded on loopback"}};
}

Json list_gemini_models(const std::string& key, const std::stop_token& stop) {
    constexpr std::size_t max_models = 200;
    const auto address = net::parse_url("models", validate_provider_endpoint_url({{"provider", "gemini"}}));
    net::Response response;
    try {
        response =
            ask(*address, provider_auth_headers("gemini", key), std::chrono::seconds{10}, stop, "", "");
    } catch (const Failure&) {
        return nullptr;
    }
    check_key(response);
    const auto body = response.is_success() ? base::parse_json(response.body) : std::nullopt;
    if (!body) return nullptr;
    Names models = parse_model_list_answer(*body);
    std::erase_if(models, [](const std::string& name) {
        return !name.starts_with("gemini") || name.find("embedding") != std::string::npos;
    });
    models.resize(std::min(models.size(), max_models));
    return models.empty() ? Json{} : Json(models);
}

Json discover_zozeva() {
    return {{"status", "deferred"},
            {"models", Json::array()},
            {"capabilities", Json::array()},
            {"diagnostics", "Zozeva integration is deferred. No OVRELA or Zozeva service is contacted."}};
}

}  // namespace accounts
