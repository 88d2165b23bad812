#include "promotion/connected_accounts/tokens.h"

#include <algorithm>
#include <fmt/format.h>
#include <thread>

#include "base/failure.h"
#include "base/files.h"
#include "base/ids.h"
#include "base/time.h"
#include "platform/file_lock.h"
#include "promotion/connected_accounts/api_calls.h"
#include "promotion/publishing/api_calls.h"
#include "promotion/publishing/channel.h"

namespace connected_accounts {

namespace {

using store::Connection;
using store::Record;

// Names of a network and of the credentials in its channels.
struct CredentialNames {
    std::string_view platform;
    const char* display_name;
    const char* app_id;
    const char* app_secret;
    const char* initial_access_token;  // null: not stored
    const char* initial_refresh_token;
};
constexpr CredentialNames networks[] = {
    {"x", "X", "apiKey", "apiSecret", "accessToken", "accessSecret"},
    {"tiktok", "TikTok", "clientKey", "clientSecret", nullptr, "refreshToken"},
};

const CredentialNames& credential_names(const Json& channel) {
    const auto* const found =
        std::ranges::find(networks, base::text(channel, "platform"), &CredentialNames::platform);
    if (found == std::end(networks)) throw Failure{"Choose a supported service"};
    return *found;
}

// Locks the tokens of an account or channel for all processes, including the tool servers of agents.
platform::FileLock lock_tokens(const std::filesystem::path& profile, std::string_view id) {
    const std::filesystem::path folder = profile / "promotion-oauth-locks";
    base::or_fail("Authorization storage unavailable", [&] { base::make_private_folder(folder); });
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds{95};
    while (std::chrono::steady_clock::now() < end) {
        auto lock = base::or_fail("Cannot lock service authorization", [&] {
            return platform::FileLock::try_acquire(folder / (base::sha256_hex(id) + ".lock"));
        });
        if (lock) return std::move(*lock);
        std::this_thread::sleep_for(std::chrono::milliseconds{100});
    }
    throw Failure{"Another service authorization is still running; try again"};
}

bool is_unexpired(const Json& tokens) {
    const Json& end = base::member(tokens, "expiresAt");
    return end.is_number_integer() && end > base::now_seconds() + 60;
}

// Whether the refused renewal means that the user's sign-in has ended, such as after a password change.
bool has_ended_sign_in(const net::Response& renewal) {
    return renewal.status == 400 || renewal.status == 401;
}

std::string usable_token(const Json& reply, const char* key) {
    constexpr std::size_t max_token_length = 8192;
    const std::string_view token = base::text(reply, key);
    const bool is_usable =
        token.size() <= max_token_length && token.find_first_of("\r\n") == std::string_view::npos;
    return is_usable ? std::string{token} : "";
}

std::int64_t expiry_time(const Json& reply, const char* key) {
    const std::int64_t now = base::now_seconds();
    const std::int64_t seconds = base::integer(reply, key);
    return seconds > 0 && seconds < INT64_MAX - now ? now + seconds : now;
}

// Returns the tokens to store in the channel. They are valid only as long as its keys stay the same.
Json build_token_state(const Json& channel, const Json& reply) {
    const char* const network = credential_names(channel).display_name;
    const std::string access = usable_token(reply, "access_token");
    const std::string refresh = usable_token(reply, "refresh_token");
    if (access.empty())
        throw Failure{fmt::format("{} returned an invalid access token; connect the account again", network)};
    if (refresh.empty())
        throw Failure{
            fmt::format("{} returned no replacement refresh token; connect the account again", network)};
    return {{"binding", publishing::fingerprint_of_keys(channel)},
            {"accessToken", access},
            {"refreshToken", refresh},
            {"expiresAt", expiry_time(reply, "expires_in")},
            {"refreshExpiresAt", expiry_time(reply, "refresh_expires_in")},
            {"openId", base::member(reply, "open_id")},
            {"scope", base::member(reply, "scope")}};
}

Json refresh_tokens(const App& app, const std::string& refresh_token, const char* network) {
    net::Request request = token_refresh_request(app, refresh_token);
    request.timeout = std::chrono::seconds{30};
    const publishing::RequestInfo sign_in{network, "sign-in"};
    const net::Response response = publishing::send(std::move(request), sign_in);
    if (!response.is_success())
        throw Failure{
            fmt::format("{} sign-in failed (HTTP {})", network, response.status),
            has_ended_sign_in(response) ? publishing::sign_in_ended : publishing::failure_kind(response, "")};
    auto reply = base::parse_json(response.body);
    if (!reply) throw Failure{fmt::format("{} returned an invalid authorization response", network)};
    return std::move(*reply);
}

App app_from_credentials(const Json& channel) {
    const CredentialNames& names = credential_names(channel);
    const Json& credentials = base::member(channel, "credentials");
    return {find_service(names.platform), std::string{base::text(credentials, names.app_id)},
            std::string{base::text(credentials, names.app_secret)}};
}

}  // namespace

std::string token_of_account(const promotion::WorkspaceAccess& workspace, const Json& account) {
    const auto id = base::optional_text(account, "id");
    if (!id) throw Failure{"Missing connection"};
    const platform::FileLock lock = lock_tokens(workspace.profile(), *id);
    const Record stored = workspace.with_connection(
        [&](Connection& db) { return load_record_strict(db, store::Table::settings, *id); });
    if (!stored || base::member(*stored, "revision") != base::member(account, "revision") ||
        !base::text_equals(*stored, "status", "authorized"))
        throw Failure{"Reconnect this service account", publishing::sign_in_ended};
    const Json& tokens = base::member(*stored, "tokens");
    if (is_unexpired(tokens) && base::member(tokens, "access_token").is_string())
        return tokens["access_token"];
    constexpr const char* expired_message = "This service requires authorization again";
    const auto refresh = base::optional_text(tokens, "refresh_token");
    if (!refresh) throw Failure{expired_message, publishing::sign_in_ended};
    net::Request request = token_refresh_request(app_of(*stored), *refresh);
    request.timeout = std::chrono::seconds{90};
    const net::Response response = send(std::move(request), "Authorization service unavailable");
    if (has_ended_sign_in(response)) throw Failure{expired_message, publishing::sign_in_ended};
    const Json reply = parse_response(response);
    workspace.with_connection([&](Connection& db) { save_tokens(db, *stored, reply); });
    return reply["access_token"];
}

std::string token_of_channel(const promotion::WorkspaceAccess& workspace, const Json& channel) {
    const char* const network = credential_names(channel).display_name;
    const std::string changed_message = fmt::format("{} connection settings changed; try again", network);
    const std::string id{base::text(channel, "id")};
    const platform::FileLock lock = lock_tokens(workspace.profile(), id);
    const Record stored =
        workspace.with_connection([&](Connection& db) { return publishing::load_channel(db, id); });
    if (!publishing::is_same_channel(*stored, channel)) throw Failure{changed_message};

    const Json& state = publishing::current_tokens(*stored);
    const bool has_same_keys = base::text_equals(state, "binding", publishing::fingerprint_of_keys(*stored));
    if (has_same_keys && is_unexpired(state) && !base::text(state, "accessToken").empty())
        return state["accessToken"];
    std::string refresh{has_same_keys ? base::text(state, "refreshToken") : ""};
    if (refresh.empty())
        refresh =
            base::text(base::member(*stored, "credentials"), credential_names(channel).initial_refresh_token);
    if (refresh.empty())
        throw Failure{fmt::format("Connect the {} account again", network), publishing::sign_in_ended};

    const Json renewed =
        build_token_state(*stored, refresh_tokens(app_from_credentials(*stored), refresh, network));
    const bool is_same = workspace.with_connection(
        [&](Connection& db) { return publishing::save_tokens(db, channel, renewed); });
    if (!is_same) throw Failure{changed_message};
    return renewed["accessToken"];
}

App app_of_channel(Connection& db, const Json& channel) {
    const CredentialNames& names = credential_names(channel);
    Json filled = channel;
    for (const char* const key : {names.initial_access_token, names.initial_refresh_token})
        if (key) filled["credentials"][key] = "later";
    const store::Savepoint rolled_back{db, "channel_sign_in"};
    publishing::save_channel(db, filled);
    return app_from_credentials(*publishing::load_channel(db, base::text(channel, "id")));
}

void save_signed_in_channel(Connection& db, Json channel, const Json& reply) {
    const CredentialNames& names = credential_names(channel);
    if (!is_granted(find_service(names.platform), reply))
        throw Failure{"The required service permission was not granted; authorize this connection again"};
    if (names.initial_access_token)
        channel["credentials"][names.initial_access_token] = base::text(reply, "access_token");
    channel["credentials"][names.initial_refresh_token] = base::text(reply, "refresh_token");
    store::Savepoint savepoint{db, "channel_sign_in"};
    publishing::save_channel(db, channel);
    const Record saved = publishing::load_channel(db, base::text(channel, "id"));
    publishing::save_tokens(db, *saved, build_token_state(*saved, reply));
    savepoint.release();
}

}  // namespace connected_accounts
