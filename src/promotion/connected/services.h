#pragma once

#include <string>
#include <string_view>

#include "net/form.h"
#include "store/connection.h"

// Accounts of outside services that the person has connected, each through an app of their own there.
namespace connected {

// Who signs people in, and how it wants to be asked.
struct Provider {
    std::string_view name;
    const char* page_host;  // net::outside()
    const char* page;       // where the person signs in
    const char* tokens_host;
    const char* tokens;                // where tokens are handed out
    const char* more = "";             // of the page's query
    const char* app_id = "client_id";  // what it calls that
    bool has_hexadecimal_proof = false;
    bool has_secret_in_header = false;
    const char* page_without_secret = nullptr;  // then a secret takes the place of the proof
};

struct Service {
    std::string_view name;  // the accounts' `service`
    const char* shown;
    const Provider* provider;
    const char* scope;
    std::string_view permission;  // of it, without which the account is of no use
    const char* help = nullptr;   // a page of the provider's documentation
    const char* told = nullptr;   // what the person permits
};
const Service& find_service(std::string_view name);  // fails for others
Json list_services();

// The person's app at a provider.
struct App {
    const Service& service;
    std::string id;
    std::string secret;  // empty where there is none
};

// Where a sign-in comes back to. The person registers this address with their app.
inline constexpr int callback_port = 53583;
inline constexpr const char* callback_path = "/oauth/callback";

// The page on which the person signs in. Whoever exchanges the code that comes back proves with the verifier
// that the sign-in was theirs.
std::string sign_in_page(const App& app, const std::string& state, const std::string& verifier);
net::Request exchange_of_code(const App& app, const std::string& code, const std::string& verifier);
net::Request renewal(const App& app, const std::string& refresh_token);

// False when the provider names what it has granted, and what the service needs is not among it.
bool is_granted(const Service& service, const Json& reply);

}  // namespace connected
