#include "promotion/connected/tokens.h"

#include <algorithm>
#include <fmt/format.h>
#include <thread>

#include "base/failure.h"
#include "base/files.h"
#include "base/ids.h"
#include "base/time.h"
#include "platform/file_lock.h"
#include "promotion/connected/ask.h"
#include "promotion/publishing/channel.h"
#include "promotion/publishing/reply.h"

namespace connected {

namespace {

using store::Connection;
using store::Record;

// Names of a network and of the credentials in its channels.
struct Names {
    std::string_view platform;
    const char* shown;
    const char* id;
    const char* secret;
    const char* first_access;  // null: not stored
    const char* first_refresh;
};
constexpr Names networks[] = {
    {"x", "X", "apiKey", "apiSecret", "accessToken", "accessSecret"},
    {"tiktok", "TikTok", "clientKey", "clientSecret", nullptr, "refreshToken"},
};

const Names& names_of(const Json& channel) {
    const auto* const found = std::ranges::find(networks, base::text(channel, "platform"), &Names::platform);
    if (found == std::end(networks)) throw Failure{"Choose a supported service"};
    return *found;
}

// Locks the tokens of an account or channel for all processes, including the tool servers of agents.
platform::FileLock lock_tokens(const std::filesystem::path& profile, std::string_view id) {
    const std::filesystem::path folder = profile / "promotion-oauth-locks";
    base::or_say("Authorization storage unavailable", [&] { base::make_private_folder(folder); });
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds{95};
    while (std::chrono::steady_clock::now() < end) {
        auto lock = base::or_say("Cannot lock service authorization", [&] {
            return platform::FileLock::try_take(folder / (base::sha256_hex(id) + ".lock"));
        });
        if (lock) return std::move(*lock);
        std::this_thread::sleep_for(std::chrono::milliseconds{100});
    }
    throw Failure{"Another service authorization is still running; try again"};
}

bool holds_a_while(const Json& tokens) {
    const Json& end = base::member(tokens, "expiresAt");
    return end.is_number_integer() && end > base::now_seconds() + 60;
}

// Whether the refused renewal means that the user's sign-in has ended, such as after a password change.
bool has_ended_sign_in(const net::Response& renewal) {
    return renewal.status == 400 || renewal.status == 401;
}

std::string usable_token(const Json& reply, const char* key) {
    constexpr std::size_t longest = 8192;
    const std::string_view token = base::text(reply, key);
    const bool is_usable = token.size() <= longest && token.find_first_of("\r\n") == std::string_view::npos;
    return is_usable ? std::string{token} : "";
}

std::int64_t end_of(const Json& reply, const char* key) {
    const std::int64_t now = base::now_seconds();
    const std::int64_t seconds = base::integer(reply, key);
    return seconds > 0 && seconds < INT64_MAX - now ? now + seconds : now;
}

// Returns the tokens to store in the channel. They are valid only as long as its keys stay the same.
Json current_state(const Json& channel, const Json& reply) {
    const char* const network = names_of(channel).shown;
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
            {"expiresAt", end_of(reply, "expires_in")},
            {"refreshExpiresAt", end_of(reply, "refresh_expires_in")},
            {"openId", base::member(reply, "open_id")},
            {"scope", base::member(reply, "scope")}};
}

Json renew(const App& app, const std::string& refresh_token, const char* network) {
    net::Request request = renewal(app, refresh_token);
    request.time = std::chrono::seconds{30};
    const publishing::Step sign_in{network, "sign-in"};
    const net::Response response = publishing::send(std::move(request), sign_in);
    if (!response.is_success())
        throw Failure{
            fmt::format("{} sign-in failed (HTTP {})", network, response.status),
            has_ended_sign_in(response) ? publishing::sign_in_ended : publishing::kind_of(response, "")};
    auto reply = base::read_json(response.body);
    if (!reply) throw Failure{fmt::format("{} returned an invalid authorization response", network)};
    return std::move(*reply);
}

App app_with_keys(const Json& channel) {
    const Names& names = names_of(channel);
    const Json& credentials = base::member(channel, "credentials");
    return {find_service(names.platform), std::string{base::text(credentials, names.id)},
            std::string{base::text(credentials, names.secret)}};
}

}  // namespace

std::string token_of_account(const promotion::Library& library, const Json& account) {
    const auto id = base::optional_text(account, "id");
    if (!id) throw Failure{"Missing connection"};
    const platform::FileLock held = lock_tokens(library.profile(), *id);
    const Record stored =
        library.with([&](Connection& db) { return load_needed(db, store::Table::settings, *id); });
    if (!stored || base::member(*stored, "revision") != base::member(account, "revision") ||
        !base::is_text(*stored, "status", "authorized"))
        throw Failure{"Reconnect this service account", publishing::sign_in_ended};
    const Json& tokens = base::member(*stored, "tokens");
    if (holds_a_while(tokens) && base::member(tokens, "access_token").is_string())
        return tokens["access_token"];
    constexpr const char* ended = "This service requires authorization again";
    const auto refresh = base::optional_text(tokens, "refresh_token");
    if (!refresh) throw Failure{ended, publishing::sign_in_ended};
    net::Request request = renewal(app_of(*stored), *refresh);
    request.time = std::chrono::seconds{90};
    const net::Response response = send(std::move(request), "Authorization service unavailable");
    if (has_ended_sign_in(response)) throw Failure{ended, publishing::sign_in_ended};
    const Json reply = read_reply(response);
    library.with([&](Connection& db) { save_tokens(db, *stored, reply); });
    return reply["access_token"];
}

std::string token_of_channel(const promotion::Library& library, const Json& channel) {
    const char* const network = names_of(channel).shown;
    const std::string changed = fmt::format("{} connection settings changed; try again", network);
    const std::string id{base::text(channel, "id")};
    const platform::FileLock held = lock_tokens(library.profile(), id);
    const Record stored = library.with([&](Connection& db) { return publishing::load_channel(db, id); });
    if (!publishing::is_same_channel(*stored, channel)) throw Failure{changed};

    const Json& state = publishing::current_tokens(*stored);
    const bool fits = base::is_text(state, "binding", publishing::fingerprint_of_keys(*stored));
    if (fits && holds_a_while(state) && !base::text(state, "accessToken").empty())
        return state["accessToken"];
    std::string refresh{fits ? base::text(state, "refreshToken") : ""};
    if (refresh.empty())
        refresh = base::text(base::member(*stored, "credentials"), names_of(channel).first_refresh);
    if (refresh.empty())
        throw Failure{fmt::format("Connect the {} account again", network), publishing::sign_in_ended};

    const Json renewed = current_state(*stored, renew(app_with_keys(*stored), refresh, network));
    const bool is_same =
        library.with([&](Connection& db) { return publishing::save_tokens(db, channel, renewed); });
    if (!is_same) throw Failure{changed};
    return renewed["accessToken"];
}

App app_of_channel(Connection& db, const Json& channel) {
    const Names& names = names_of(channel);
    Json filled = channel;
    for (const char* const key : {names.first_access, names.first_refresh})
        if (key) filled["credentials"][key] = "later";
    const store::Savepoint taken_back{db, "channel_sign_in"};
    publishing::save_channel(db, filled);
    return app_with_keys(*publishing::load_channel(db, base::text(channel, "id")));
}

void save_signed_in_channel(Connection& db, Json channel, const Json& reply) {
    const Names& names = names_of(channel);
    if (!is_granted(find_service(names.platform), reply))
        throw Failure{"The required service permission was not granted; authorize this connection again"};
    if (names.first_access) channel["credentials"][names.first_access] = base::text(reply, "access_token");
    channel["credentials"][names.first_refresh] = base::text(reply, "refresh_token");
    store::Savepoint savepoint{db, "channel_sign_in"};
    publishing::save_channel(db, channel);
    const Record saved = publishing::load_channel(db, base::text(channel, "id"));
    publishing::save_tokens(db, *saved, current_state(*saved, reply));
    savepoint.release();
}

}  // namespace connected
