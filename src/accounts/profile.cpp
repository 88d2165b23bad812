#include "accounts/profile.h"

#include <algorithm>

#include "accounts/agent_command.h"
#include "accounts/methods.h"
#include "base/failure.h"
#include "base/ids.h"
#include "base/text.h"
#include "net/hosts.h"

namespace accounts {

namespace {

// Base paths of OpenAI-compatible chat services. Their hosts are in net/hosts.cpp.
constexpr struct {
    std::string_view provider;
    const char* path;
} services[] = {
    {"openai-api", "/v1/"},
    {"anthropic-api", "/v1/"},
    {"gemini", "/v1beta/openai/"},
    {"xai", "/v1/"},
    {"deepseek", "/v1/"},
    {"mistral", "/v1/"},
    {"openrouter", "/api/v1/"},
    {"perplexity", "/"},
    {"groq", "/openai/v1/"},
    {"moonshot", "/v1/"},
    {"zai", "/api/paas/v4/"},
    {"qwen", "/compatible-mode/v1/"},
    {"together", "/v1/"},
    {"fireworks", "/inference/v1/"},
    {"deepinfra", "/v1/openai/"},
    {"cerebras", "/v1/"},
    {"ollama-cloud", "/v1/"},
    {"minimax", "/v1/"},
    {"vercel", "/v1/"},
};

bool is_on_this_computer(const net::Url& url) {
    return url.host == "localhost" || url.host == "127.0.0.1" || url.host == "[::1]";
}

// Whether the user enters the address of the service.
bool has_custom_endpoint(std::string_view provider) {
    return provider == "local" || provider == "custom";
}

std::string service_address(const Json& account) {
    const std::string_view provider = base::text(account, "provider");
    if (!has_custom_endpoint(provider)) {
        for (const auto& service : services)
            if (service.provider == provider)
                return std::string{net::service_origin(provider)} + service.path;
        throw Failure{"Unsupported provider"};
    }
    std::string address{base::text(account, "endpoint")};
    address.resize(std::min(address.size(), address.find('#')));  // otherwise "/" is added to the fragment
    if (!address.ends_with('/')) address += '/';
    return address;
}

void validate_program_profile(const Json& account, std::string_view expected_provider) {
    const std::string_view provider = base::text(account, "provider");
    if (provider.empty() ||
        std::ranges::none_of(methods(), [&](const Method& one) { return one.provider == provider; }))
        throw Failure{"Unsupported provider"};
    const std::string_view profile = base::text(account, "profile", "isolated");
    if (profile != "default" && profile != "isolated") throw Failure{"Invalid account profile"};
    if (account.contains("execution") && account["execution"] != "chat" &&
        account["execution"] != "project-read")
        throw Failure{"Unsupported execution mode"};
    if (provider != expected_provider) throw Failure{"Provider and connection method do not match"};
}

}  // namespace

bool answers_offline(const Json& account) {
    return method_of(account).local || base::text_equals(account, "provider", "local");
}

bool is_provider(std::string_view name) {
    if (name.empty()) return false;
    const auto has_it = [&](const Method& one) {
        return one.provider == name || (one.agent && one.provider.empty() && one.name == name);
    };
    return has_custom_endpoint(name) || std::ranges::any_of(methods(), has_it) ||
           std::ranges::any_of(services, [&](const auto& service) { return service.provider == name; });
}

void validate_account_profile(const Json& account) {
    constexpr std::size_t max_alias_length = 120;
    constexpr std::size_t max_id_length = 80;
    const std::string_view id = base::text(account, "id");
    if (!base::is_plain_id(id) || id.size() > max_id_length) throw Failure{"Invalid account identifier"};
    const std::string_view alias = base::text(account, "alias");
    if (alias.size() > max_alias_length || base::trim(alias).empty())
        throw Failure{"Provide an account alias"};
    for (const char* secret : {"apiKey", "token", "password"})
        if (account.contains(secret)) throw Failure{"Keys are stored separately, never in account metadata"};

    const Method& method = method_of(account);
    if (method.service) {
        validate_provider_endpoint_url(account);
    } else if (method.agent && method.program.empty()) {
        if (!base::text_equals(account, "provider", method.name)) throw Failure{"Unsupported provider"};
        agent_command(account);
    } else if (!method.provider.empty()) {
        validate_program_profile(account, method.provider);
    } else {
        throw Failure{"This connection method is not implemented yet"};
    }
}

net::Url validate_provider_endpoint_url(const Json& account) {
    const auto url = net::parse_url(service_address(account));
    if (!url) throw Failure{"Enter the address of the service"};
    if (url->has_login || url->query) throw Failure{"The address must not contain a name, password or query"};
    if (base::text_equals(account, "provider", "local")) {
        if (url->scheme != "http" || !is_on_this_computer(*url))
            throw Failure{"A home assistant must run on this computer, e.g. http://127.0.0.1:1234/v1"};
    } else if (url->scheme != "https") {
        throw Failure{"A service on the internet must use https://"};
    }
    return *url;
}

net::Url validate_local_endpoint(const Json& account) {
    const char* const usual =
        base::text_equals(account, "method", "zozeva") ? "http://127.0.0.1:4724" : "http://127.0.0.1:11434";
    const std::string_view given = base::text(account, "endpoint");
    const auto url = net::parse_url(given.empty() ? usual : given);
    if (!url) throw Failure{"Invalid local endpoint"};
    if (url->scheme != "http" || !is_on_this_computer(*url) || url->has_login || url->query)
        throw Failure{"Only credential-free HTTP loopback endpoints are supported"};
    return *url;
}

}  // namespace accounts
