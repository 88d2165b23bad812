#include "base/failure.h"
#include "base/text.h"
#include "net/hosts.h"
#include "promotion/connected/ask.h"
#include "promotion/connected/tokens.h"

namespace connected {

namespace {

constexpr struct {
    std::string_view provider;
    const char* host;
    const char* path;
    const char* method = "GET";
} who_is_it[] = {
    {"google", "google-identity", "/userinfo"},
    {"microsoft", "microsoft", "/me"},
    {"dropbox", "dropbox", "/users/get_current_account", "POST"},
    {"linkedin", "linkedin", "/userinfo"},
};

}  // namespace

Json ask_identity(const promotion::Library& library, const Json& account) {
    const std::string token = token_of_account(library, account);
    const std::string_view provider = find_service(base::text(account, "service")).provider->name;
    Json reply;
    for (const auto& row : who_is_it)
        if (row.provider == provider)
            reply = ask(request_to(std::string{net::outside(row.host)} + row.path, token, row.method),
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

}  // namespace connected
