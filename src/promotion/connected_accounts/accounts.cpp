#include "promotion/connected_accounts/accounts.h"

#include <algorithm>
#include <set>

#include "base/failure.h"
#include "base/ids.h"
#include "base/numbers.h"
#include "base/text.h"
#include "base/time.h"
#include "promotion/publishing/channel.h"
#include "promotion/publishing/sign_in.h"
#include "store/settings_rows.h"

namespace connected_accounts {

namespace {

using store::Connection;
using store::Record;
using store::Table;

Json without_secrets(Json account) {
    return *store::visible_setting(std::make_shared<const Json>(std::move(account)));
}

Json save(Connection& db, const Json& account) {
    save_record(db, Table::settings, account);
    return without_secrets(account);
}

std::int64_t lifetime(const Json& reply) {
    constexpr std::int64_t default_lifetime = 3600;
    constexpr std::int64_t limit = 365 * 86'400;
    const Json& given = base::member(reply, "expires_in");
    std::uint64_t seconds = default_lifetime;
    if (given.is_number_unsigned())
        seconds = given.get<std::uint64_t>();
    else if (given.is_string())
        seconds =
            base::parse_number<std::uint64_t>(given.get_ref<const std::string&>()).value_or(default_lifetime);
    return static_cast<std::int64_t>(std::clamp<std::uint64_t>(seconds, 1, limit));
}

bool is_one_line(std::string_view text, std::size_t limit) {
    return text.size() <= limit && text.find_first_of("\r\n") == std::string_view::npos;
}

void check_account_settings(Connection& db, const Json& requested) {
    find_service(base::text(requested, "service"));
    const std::string_view name = base::text(requested, "name");
    if (base::trim(name).empty() || name.size() > 80) throw Failure{"Name this service account"};
    if (!base::member(requested, "clientId").is_string() ||
        !is_one_line(base::text(requested, "clientId"), 500))
        throw Failure{"Invalid application client ID"};
    if (!base::member(requested, "projectId").is_string()) throw Failure{"Choose a project"};
    if (!has_record(db, Table::projects, base::text(requested, "projectId")))
        throw Failure{"Choose an existing project"};
}

void check_account_limit(Connection& db, const Json& project) {
    constexpr std::ptrdiff_t max_accounts = 10;
    const auto accounts = find_records(db, Table::settings, {.id_prefix = account_prefix});
    const auto in_project = std::ranges::count_if(
        accounts, [&](const Record& account) { return base::member(*account, "projectId") == project; });
    if (in_project >= max_accounts) throw Failure{"A project supports up to ten service connections"};
}

// The page sends "saved" in place of a secret that it wasn't shown.
Json secret_of(const Json& requested, const Record& stored) {
    const std::string_view secret = base::text(requested, "clientSecret");
    if (!is_one_line(secret, 2000)) throw Failure{"Invalid application credential"};
    if (secret != "saved") return secret;
    return stored ? base::member(*stored, "clientSecret") : Json();
}

bool is_same_sign_in(const Json& one, const Json& other) {
    return std::ranges::all_of(
        std::initializer_list<const char*>{"service", "clientId", "clientSecret"},
        [&](const char* member) { return base::member(one, member) == base::member(other, member); });
}

Json channel_for_account(Connection& db, const Json& account) {
    for (const Record& channel : publishing::load_channels(db))
        if (base::member(base::member(*channel, "credentials"), "connectionId") == account["id"])
            return *channel;
    return {{"id", std::string{publishing::channel_prefix} + base::new_uuid()},
            {"mode", "approve"},
            {"dailyLimit", 3},
            {"enabled", true},
            {"credentials", {{"privacy", "private"}}}};
}

}  // namespace

Record load_account(Connection& db, std::string_view id, std::string_view service) {
    Record account = load_record_strict(db, Table::settings, id);
    const bool is_account = account && (base::text_equals(*account, "kind", "promotion-account") ||
                                        id.starts_with(account_prefix));
    if (!is_account || (!service.empty() && !base::text_equals(*account, "service", service)))
        throw Failure{"Service connection not found"};
    return account;
}

App app_of(const Json& account) {
    return {find_service(base::text(account, "service")), std::string{base::text(account, "clientId")},
            std::string{base::text(account, "clientSecret")}};
}

void save_tokens(Connection& db, const Json& account, const Json& reply) {
    constexpr std::size_t limit = 16'383;
    if (!is_granted(find_service(base::text(account, "service")), reply))
        throw Failure{"The required service permission was not granted; authorize this connection again"};
    const Record stored = load_record_strict(db, Table::settings, base::text(account, "id"));
    if (!stored || base::member(*stored, "revision") != base::member(account, "revision"))
        throw Failure{"Connection changed during authorization; reconnect"};
    const std::string_view token = base::text(reply, "access_token");
    if (token.empty() || token.size() > limit) throw Failure{"Provider returned no access token"};

    // Most providers send a new refresh token only occasionally.
    Json refresh = base::member(reply, "refresh_token");
    if (!refresh.is_string()) refresh = base::member(base::member(*stored, "tokens"), "refresh_token");
    if (!refresh.is_string()) refresh = nullptr;
    const std::int64_t now = base::now_seconds();
    Json changed = *stored;
    changed.update({{"tokens",
                     {{"access_token", token},
                      {"refresh_token", std::move(refresh)},
                      {"expiresAt", now + lifetime(reply)},
                      {"scope", base::member(reply, "scope")}}},
                    {"status", "authorized"},
                    {"authorizedAt", now}});
    save_record(db, Table::settings, changed);
}

Record account_of_channel(const promotion::WorkspaceAccess& workspace, const Json& channel) {
    const Json& credentials = base::member(channel, "credentials");
    Record account = workspace.with_connection([&](Connection& db) {
        return load_account(db, base::text(credentials, "connectionId"), base::text(channel, "platform"));
    });
    if (base::member(*account, "revision") != base::member(credentials, "connectionRevision") ||
        base::member(*account, "projectId") != base::member(channel, "projectId"))
        throw Failure{"Service account changed; select and approve its current connection again",
                      publishing::sign_in_ended};
    return account;
}

Json list_accounts(Connection& db) {
    Json listed = Json::array();
    for (const Record& account : find_records(db, Table::settings, {.id_prefix = account_prefix}))
        listed.push_back(without_secrets(*account));
    return listed;
}

Json save_account(Connection& db, const Json& requested) {
    check_account_settings(db, requested);
    const std::string_view id = base::text(requested, "id");
    const Record stored = id.empty() ? Record() : load_account(db, id);
    if (!stored || base::member(*stored, "projectId") != requested["projectId"])
        check_account_limit(db, requested["projectId"]);
    Json account{{"id", stored ? (*stored)["id"] : Json(std::string{account_prefix} + base::new_uuid())},
                 {"kind", "promotion-account"},
                 {"revision", base::new_uuid()},
                 {"status", "not-connected"},
                 {"clientSecret", secret_of(requested, stored)}};
    for (const char* const member : {"service", "name", "clientId", "projectId", "rootId", "driveId"})
        account[member] = base::text(requested, member);
    if (stored && is_same_sign_in(*stored, account)) {
        account["tokens"] = base::member(*stored, "tokens");
        account["status"] = base::member(*stored, "status");
    }
    return save(db, account);
}

Json disconnect(Connection& db, const Json& payload) {
    Json account = *load_account(db, base::text(payload, "id"));
    account.erase("tokens");
    account.update({{"status", "not-connected"}, {"revision", base::new_uuid()}});
    return save(db, account);
}

void sign_out_if_unused(Connection& db, const Json& channel) {
    const auto account_id = [](const Json& one) {
        return base::text(base::member(one, "credentials"), "connectionId");
    };
    const std::string_view id = account_id(channel);
    const bool is_used = std::ranges::any_of(publishing::load_channels(db), [&](const Record& other) {
        return other->at("id") != base::member(channel, "id") && account_id(*other) == id;
    });
    if (!id.empty() && !is_used && load_record(db, Table::settings, id)) disconnect(db, {{"id", id}});
}

void unassign_project(Connection& db, std::string_view project) {
    const auto belongs = [&](const Json& record) { return base::text_equals(record, "projectId", project); };
    std::set<std::string> used;
    for (const Record& record : publishing::load_channels(db)) {
        used.emplace(base::text(base::member(*record, "credentials"), "connectionId"));
        if (!belongs(*record)) continue;
        Json channel = *record;
        channel.update({{"projectId", ""}, {"mode", "approve"}});
        save_record(db, Table::settings, channel);
    }
    for (const Record& record : find_records(db, Table::settings, {.id_prefix = account_prefix})) {
        if (!belongs(*record)) continue;
        Json account = *record;
        account["projectId"] = "";
        if (used.contains(std::string{base::text(account, "id")}))
            save_record(db, Table::settings, account);
        else
            force_delete_record(db, Table::settings, base::text(account, "id"));
    }
}

Json create_channel(Connection& db, const Json& payload) {
    const Record account = load_account(db, base::text(payload, "id"));
    Json channel = channel_for_account(db, *account);
    channel["platform"] = base::member(*account, "service");
    if (!publishing::platform_of(channel).isAccount)
        throw Failure{"This account is a media source, not a publishing channel"};
    channel["name"] = base::member(*account, "name");
    channel["projectId"] = base::member(*account, "projectId");
    Json& credentials = channel["credentials"];
    credentials["connectionId"] = (*account)["id"];
    credentials["connectionRevision"] = base::member(*account, "revision");
    if (const auto privacy = base::optional_text(payload, "privacy")) credentials["privacy"] = *privacy;
    return publishing::save_channel(db, std::move(channel));
}

Json check_account(const promotion::WorkspaceAccess& workspace, std::string_view id) {
    const Record before = workspace.with_connection([&](Connection& db) { return load_account(db, id); });
    Json identity =
        publishing::run_signed_in(workspace, *before, [&] { return fetch_identity(workspace, *before); });
    return workspace.with_connection([&](Connection& db) {
        Json account = *load_account(db, id);
        if (base::member(account, "revision") != base::member(*before, "revision") ||
            !base::text_equals(account, "status", "authorized"))
            throw Failure{"Service connection changed during verification; check it again"};
        account.update({{"identity", std::move(identity)}, {"checkedAt", base::now_seconds()}});
        return save(db, account);
    });
}

}  // namespace connected_accounts
