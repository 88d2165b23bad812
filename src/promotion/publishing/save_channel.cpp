#include <algorithm>
#include <fmt/format.h>

#include "base/failure.h"
#include "base/text.h"
#include "net/url.h"
#include "promotion/publishing/channel.h"
#include "promotion/publishing/settings_rows.h"
#include "store/settings_rows.h"

namespace publishing {

namespace {

using store::Connection;
using store::Record;
using store::Table;

constexpr const char* secret_placeholder = "saved";  // sent by the page in place of a secret

bool is_blank(const Json& value) {
    return !value.is_string() || base::trim(value.get_ref<const std::string&>()).empty();
}

bool is_digits(std::string_view text) {
    return std::ranges::all_of(text, [](char c) { return c >= '0' && c <= '9'; });
}

// Migration: passwords of earlier versions may stay, but new ones are refused.
void check_password(const Json& channel, const Record& stored) {
    const Json& password = base::member(base::member(channel, "credentials"), "password");
    if (!password.is_null() && password != "" && password != secret_placeholder)
        throw Failure{"New password-based connections are not supported. Use provider authorization instead"};
    if (!stored || password != secret_placeholder) return;
    const auto mail_servers = [](const Json& record) {
        const Json& credentials = base::member(record, "credentials");
        return Json{base::member(record, "platform"), base::member(credentials, "imapHost"),
                    base::member(credentials, "smtpHost")};
    };
    if (mail_servers(*stored) != mail_servers(channel))
        throw Failure{"A saved password cannot be moved to another service"};
}

// Restores the secrets that the page wasn't shown, and the current tokens if their keys are unchanged.
void restore_secrets(Json& channel, const Record& stored) {
    Json& credentials = channel["credentials"];
    if (!credentials.is_object()) return;
    remove_app_members(credentials);
    for (auto& [key, value] : credentials.items()) {
        if (value != secret_placeholder) continue;
        if (!stored) throw Failure{"There is no saved password for this connection"};
        value = base::member(base::member(*stored, "credentials"), key);
    }
    if (stored && current_tokens(*stored).is_object() &&
        base::member(*stored, "platform") == base::member(channel, "platform") &&
        fingerprint_of_keys(*stored) == fingerprint_of_keys(channel))
        credentials[platform_of(channel).tokens] = current_tokens(*stored);
}

void check_settings(const Json& channel) {
    if (platform_of(channel).keys.empty())
        throw Failure{"Choose X, Facebook, Instagram, TikTok, Discord, Reddit or e-mail"};
    if (is_blank(base::member(channel, "name")) || base::text(channel, "name").size() > 80)
        throw Failure{"Name the channel (up to 80 characters)"};
    const std::string_view mode = base::text(channel, "mode");
    if (mode != "auto" && mode != "approve")
        throw Failure{"Choose whether posts go out on their own or after approval"};
    const Json& limit = base::member(channel, "dailyLimit");
    if (!limit.is_number_integer() || limit < 1 || limit > 50)
        throw Failure{"The daily limit must be 1–50 posts"};
    if (!base::text(channel, "sendTime").empty() && !send_time(channel))
        throw Failure{"Enter the sending time as HH:MM"};
    const std::string& error_message = platform_of(channel).alwaysAsks;
    if (!error_message.empty() && mode != "approve") throw Failure{error_message};
}

void check_reddit(const Json& credentials) {
    const auto filled = std::ranges::count_if(
        std::initializer_list<const char*>{"clientId", "clientSecret", "username", "password"},
        [&](const char* key) { return !is_blank(base::member(credentials, key)); });
    if (filled != 0 && filled != 4)
        throw Failure{
            "For posting through Reddit's API fill in the client ID, secret, username and password (or none "
            "of "
            "them)"};
    const std::string_view name = subreddit(credentials);
    const bool is_name = std::ranges::all_of(name, [](char c) {
        return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_';
    });
    if (!is_name) throw Failure{"Enter the subreddit name, e.g. cooking"};
}

void check_keys(const Json& channel) {
    constexpr std::size_t max_length = 600;
    for (const std::string_view key : base::words(platform_of(channel).keys)) {
        const Json& value = base::member(base::member(channel, "credentials"), key);
        if (is_blank(value) || value.get_ref<const std::string&>().size() > max_length ||
            value.get_ref<const std::string&>().find_first_of("\r\n") != std::string::npos)
            throw Failure{fmt::format("Fill in {}", key)};
    }
}

void check_webhook(std::string_view address) {
    constexpr std::string_view hosts[] = {"discord.com", "discordapp.com", "ptb.discord.com",
                                          "canary.discord.com"};
    const auto url = net::parse_url(address);
    if (!url) throw Failure{"Paste the Discord webhook address"};
    if (url->scheme != "https" || std::ranges::count(hosts, url->host) == 0 || url->has_port ||
        url->has_login || !url->path.starts_with("/api/webhooks/"))
        throw Failure{"Paste the Discord webhook address (https://discord.com/api/webhooks/…)"};
}

// Checks a channel's account: it must belong to the same project and be unchanged since it was selected.
void check_account(Connection& db, const Json& channel) {
    const Json& credentials = base::member(channel, "credentials");
    const Record account = load_record_strict(db, Table::settings, base::text(credentials, "connectionId"));
    if (!account || !base::text_equals(*account, "kind", "promotion-account") ||
        base::member(*account, "service") != channel["platform"])
        throw Failure{"Service connection not found"};
    if (!base::text_equals(*account, "status", "authorized") ||
        base::member(*account, "revision") != base::member(credentials, "connectionRevision"))
        throw Failure{"Authorize this service account and select its current connection"};
    if (base::member(*account, "projectId") != base::member(channel, "projectId"))
        throw Failure{"Channel and service account must belong to the same project"};
    const std::string_view privacy = base::text(credentials, "privacy");
    if (channel["platform"] == "youtube" && privacy != "private" && privacy != "public" &&
        privacy != "unlisted")
        throw Failure{"Choose YouTube visibility explicitly"};
}

void check_credentials(Connection& db, const Json& channel) {
    const std::string_view platform = base::text(channel, "platform");
    const Json& credentials = base::member(channel, "credentials");
    if (platform == "reddit") check_reddit(credentials);
    check_keys(channel);
    if (platform == "discord") check_webhook(base::text(credentials, "webhook"));
    if (platform_of(channel).hasStories && !is_digits(base::text(credentials, "pageId")))
        throw Failure{"The Facebook Page ID is a number"};
    if (platform == "instagram" && !is_digits(base::text(credentials, "igUserId")))
        throw Failure{"The Instagram account ID is a number"};
    if (platform_of(channel).isAccount) check_account(db, channel);
}

}  // namespace

Json save_channel(Connection& db, Json channel) {
    const std::string_view id = base::text(channel, "id");
    if (!id.starts_with(channel_prefix) || id.size() > 119) throw Failure{"Invalid channel"};
    const Record stored = load_record_strict(db, Table::settings, id);
    check_password(channel, stored);
    restore_secrets(channel, stored);
    channel["kind"] = "publish-channel";
    channel["enabled"] = base::flag(channel, "enabled", true);
    check_settings(channel);
    check_credentials(db, channel);
    if (!stored || fingerprint_of_keys(*stored) != fingerprint_of_keys(channel)) channel.erase("signedOut");
    save_record(db, Table::settings, channel);
    return *store::visible_setting(std::make_shared<const Json>(std::move(channel)));
}

}  // namespace publishing
