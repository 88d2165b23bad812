#pragma once

#include <string>
#include <string_view>

#include "net/form.h"
#include "store/connection.h"

// External services to which the user connects accounts, each through an app of their own there.
namespace connected_accounts {

// An OAuth provider and the form of its requests.
struct Provider {
    std::string_view name;
    const char* sign_in_host;  // name for net::service_origin()
    const char* sign_in_path;
    const char* token_host;
    const char* token_path;
    const char* extra_query = "";  // added to the query of the sign-in page
    const char* app_id_parameter = "client_id";
    bool has_hex_challenge = false;
    bool has_secret_in_header = false;
    // Sign-in page for apps without a secret. If it is set, apps with a secret don't use PKCE.
    const char* public_sign_in_path = nullptr;
};

struct Service {
    std::string_view name;  // `service` of its accounts
    const char* display_name;
    const Provider* provider;
    const char* scope;
    std::string_view permission;              // the part of `scope` without which the account is useless
    const char* help = nullptr;               // a page of the provider's documentation
    const char* scope_description = nullptr;  // what the user permits
};
const Service& find_service(std::string_view name);  // fails for unknown names
Json list_services();

// The user's own app at a provider.
struct App {
    const Service& service;
    std::string id;
    std::string secret;  // empty if there is none
};

// Address to which a sign-in returns. The user registers it with their app.
inline constexpr int callback_port = 53583;
inline constexpr const char* callback_path = "/oauth/callback";

// Returns the address of the sign-in page. The code that comes back is exchanged for tokens together with
// `verifier`, as proof that the same app started the sign-in (PKCE).
std::string sign_in_url(const App& app, const std::string& state, const std::string& verifier);
net::Request code_exchange_request(const App& app, const std::string& code, const std::string& verifier);
net::Request token_refresh_request(const App& app, const std::string& refresh_token);

// Whether the provider has granted the permission that the service needs. Also true if the response doesn't
// list any permissions.
bool is_granted(const Service& service, const Json& reply);

}  // namespace connected_accounts
