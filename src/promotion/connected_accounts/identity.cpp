#include "base/failure.h"
#include "base/text.h"
#include "net/hosts.h"
#include "promotion/connected_accounts/api_calls.h"
#include "promotion/connected_accounts/tokens.h"

namespace connected_accounts {

namespace {

constexpr struct {
    std::string_view provider;
    const char* host;
    const char* path;
    const char* method = "GET";
} identity_endpoints[] = {
    {"google", "google-identity", "/userinfo"},
    {"microsoft", "microsoft", "/me"},
    {"dropbox", "dropbox", "/users/get_current_account", "POST"},
    {"linkedin", "linkedin", "/userinfo"},
};

}  // namespace

Json fetch_identity(const promotion::WorkspaceAccess& workspace, const Json& account) {
    const std::string token = token_of_account(workspace, account);
    const std::string_view provider = find_service(base::text(account, "service")).provider->name;
    Json reply;
    for (const auto& row : identity_endpoints)
        if (row.provider == provider)
            reply = call_api(
                authorized_request(std::string{net::service_origin(row.host)} + row.path, token, row.method),
                "Account check unavailable");
    Json identity = Json::object();
    for (const char* const member : {"name", "displayName", "email", "mail", "sub"}) {
        const Json& value = base::member(reply, member);
        const Json& text = value.is_object() ? base::member(value, "display_name") : value;
        if (text.is_string())
            identity[member] = base::first_characters(text.get_ref<const std::string&>(), 512);
    }
    if (identity.empty()) throw Failure{"Service did not confirm the account identity"};
    return identity;
}

}  // namespace connected_accounts
