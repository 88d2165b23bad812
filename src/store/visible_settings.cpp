#include "store/visible_settings.h"

#include <algorithm>

namespace store {

namespace {

constexpr std::string_view private_prefixes[] = {"api-key:", "journal:"};
constexpr std::string_view private_ids[] = {"local-preferences", "todos", "files-folders"};

// What a publishing channel's credentials hold besides secrets.
constexpr std::string_view plain_credentials[] = {
    "user",     "from",      "pageId",    "privacy",      "igUserId",
    "username", "clientId",  "imapHost",  "imapPort",     "smtpHost",
    "smtpPort", "subreddit", "clientKey", "connectionId", "connectionRevision"};

bool belongs_to(const Json& row, std::string_view kind) {
    const std::string_view id = base::text(row, "id");
    return base::is_text(row, "kind", kind) ||
           (id.starts_with(kind) && id.size() > kind.size() + 1 && id[kind.size()] == ':');
}

bool has_text(const Json& value) {
    return value.is_string() && !value.get_ref<const std::string&>().empty();
}

const char* saved_or_empty(const Json& value) {
    return has_text(value) ? "saved" : "";
}

void shorten_plan(Json& row) {
    row["versionCount"] = base::array(row, "versions").size();
    row["versions"] = nullptr;
}

void mask_account(Json& row) {
    row["hasClientSecret"] = has_text(base::member(row, "clientSecret"));
    row.erase("clientSecret");
    row.erase("tokens");
}

void mask_channel(Json& row) {
    Json& credentials = row["credentials"];
    if (!credentials.is_object()) return;
    credentials.erase("_tiktok");
    for (const auto& [name, value] : credentials.items()) {
        if (std::ranges::count(plain_credentials, name) == 0) value = saved_or_empty(value);
    }
}

void mask_token(Json& row) {
    row["token"] = saved_or_empty(base::member(row, "token"));
}

using Rewrite = void (*)(Json&);
Rewrite rewrite_of(const Json& row) {
    if (!row.is_object()) return nullptr;
    if (base::is_text(row, "kind", "agent-plan")) return shorten_plan;
    if (belongs_to(row, "promotion-account")) return mask_account;
    if (belongs_to(row, "publish-channel")) return mask_channel;
    if (base::is_text(row, "id", "zelmail-link") || base::is_text(row, "id", "zelmail-ideas"))
        return mask_token;
    return nullptr;
}

}  // namespace

Record without_secrets(const Record& row) {
    const Rewrite rewrite = rewrite_of(*row);
    if (!rewrite) return row;
    Json shown = *row;
    rewrite(shown);
    return std::make_shared<const Json>(std::move(shown));
}

Record visible_setting(const Record& row) {
    const std::string_view id = base::text(*row, "id");
    const bool is_private =
        std::ranges::any_of(private_prefixes,
                            [&](std::string_view prefix) { return id.starts_with(prefix); }) ||
        std::ranges::count(private_ids, id) > 0;
    return is_private ? nullptr : without_secrets(row);
}

}  // namespace store
