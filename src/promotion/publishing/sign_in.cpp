#include "promotion/publishing/sign_in.h"

#include "base/time.h"
#include "promotion/publishing/channel.h"
#include "store/records.h"

namespace publishing {

namespace {

using store::Connection;
using store::Record;
using store::Table;

constexpr const char* signed_out_member = "signedOut";  // member of channels; accounts have `status`

bool is_account(const Json& record) {
    return base::text_equals(record, "kind", "promotion-account");
}

bool is_expired(const Json& account) {
    const Json& tokens = base::member(account, "tokens");
    const Json& end = base::member(tokens, "expiresAt");
    const bool renews_itself = base::member(tokens, "refresh_token").is_string();
    return !renews_itself && end.is_number_integer() && end <= base::now_seconds();
}

// Returns the channel's account, null if it is signed out or its approved revision is no longer current.
Record current_account(Connection& db, const Json& channel) {
    const Json& credentials = base::member(channel, "credentials");
    const Record account = load_record(db, Table::settings, base::text(credentials, "connectionId"));
    const bool is_current =
        account && base::text_equals(*account, "status", "authorized") &&
        base::member(*account, "revision") == base::member(credentials, "connectionRevision");
    return is_current ? account : nullptr;
}

void mark_account_signed_out(Connection& db, std::string_view id, const Json& revision) {
    const Record stored = load_record(db, Table::settings, id);
    if (!stored || !is_account(*stored) || base::member(*stored, "revision") != revision) return;
    Json account = *stored;
    account["status"] = "not-connected";
    save_record(db, Table::settings, account);
}

void mark_channel_signed_out(Connection& db, const Json& channel, bool is_signed_out) {
    const Record stored = load_record(db, Table::settings, base::text(channel, "id"));
    if (!stored || base::flag(*stored, signed_out_member) == is_signed_out ||
        fingerprint_of_keys(*stored) != fingerprint_of_keys(channel))
        return;
    Json changed = *stored;
    if (is_signed_out)
        changed[signed_out_member] = true;
    else
        changed.erase(signed_out_member);
    save_record(db, Table::settings, changed);
}

}  // namespace

bool is_signed_out(Connection& db, const Json& channel) {
    const Json& unconfirmed = base::member(channel, "unconfirmed");  // not yet accepted by the user
    if (base::flag(channel, signed_out_member) || unconfirmed == true || unconfirmed == "again") return true;
    if (!platform_of(channel).isAccount) return false;
    const Record account = current_account(db, channel);
    return !account || is_expired(*account);
}

bool record_new_expiry(Connection& db, const Json& channel) {
    constexpr const char* notified_expiry_member = "toldEnd";
    const Record account = platform_of(channel).isAccount ? current_account(db, channel) : nullptr;
    if (!account || !is_expired(*account)) return false;
    const Json& end = base::member(base::member(*account, "tokens"), "expiresAt");
    if (base::member(*account, notified_expiry_member) == end) return false;
    Json changed = *account;
    changed[notified_expiry_member] = end;
    save_record(db, Table::settings, changed);
    return true;
}

void set_signed_out(const promotion::WorkspaceAccess& workspace, const Json& record, bool is_signed_out) {
    workspace.with_connection([&](Connection& db) {
        const Json& credentials = base::member(record, "credentials");
        if (is_account(record)) {
            if (is_signed_out)
                mark_account_signed_out(db, base::text(record, "id"), base::member(record, "revision"));
        } else if (platform_of(record).isAccount) {
            if (is_signed_out)
                mark_account_signed_out(db, base::text(credentials, "connectionId"),
                                        base::member(credentials, "connectionRevision"));
        } else {
            mark_channel_signed_out(db, record, is_signed_out);
        }
    });
}

}  // namespace publishing
