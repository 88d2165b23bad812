#include "accounts/api_key.h"

#include "accounts/record.h"
#include "base/failure.h"
#include "base/ids.h"
#include "base/text.h"
#include "platform/seal.h"
#include "store/records.h"

namespace accounts {

using store::Table;

namespace {

// Prefix of sealed keys. Migration: a key without it was saved in plain text by an older version.
constexpr std::string_view sealed_mark = "sealed:";

std::string row_id(std::string_view account) {
    return "api-key:" + std::string{account};
}

bool looks_like_key(std::string_view key) {
    constexpr std::size_t max_length = 1000;
    if (key.size() > max_length) return false;
    while (!key.empty())
        if (base::is_space(base::next_character(key))) return false;
    return true;
}

std::string sealed(std::string_view key) {
    return key.empty() ? "" : std::string{sealed_mark} + base::base64(platform::seal(key));
}

}  // namespace

void save_api_key(store::Workspace& workspace, const std::string& id, std::string_view text) {
    const std::string_view key = base::trim(text);
    if (!looks_like_key(key)) throw Failure{"This does not look like an API key"};
    const Json row{{"id", row_id(id)}, {"key", sealed(key)}};

    const auto db = workspace.lock();
    const store::Record stored = load_record_strict(*db, Table::accounts, id);
    if (!stored) throw Failure{"Account not found"};
    save_record(*db, Table::settings, row);
    delete_observation(*db, *stored);  // includes the balance of the previous key
    force_delete_record(*db, Table::settings, limit_id(*stored));
    Json account = *stored;
    for (const char* member : {"verifiedIdentityGroup", "verifiedIdentityBinding", "duplicateOf"})
        account[member] = nullptr;
    account["status"] = "not-configured";
    account["capabilities"] = Json::array();
    save_record(*db, Table::accounts, account);
}

std::optional<std::string> load_api_key(store::Connection& db, std::string_view account) {
    const store::Record row = load_record_strict(db, Table::settings, row_id(account));
    const std::string_view key = row ? base::text(*row, "key") : std::string_view{};
    if (key.empty()) return std::nullopt;
    if (!key.starts_with(sealed_mark)) return std::string{key};
    try {
        return platform::open_sealed(base::decode_base64(key.substr(sealed_mark.size())).value_or(""));
    } catch (const Failure&) {
        return std::nullopt;  // sealed on another computer, so the user has to enter it again
    }
}

}  // namespace accounts
