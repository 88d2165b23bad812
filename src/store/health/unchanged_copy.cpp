#include "store/health/unchanged_copy.h"

#include "store/records.h"
#include "store/settings_rows.h"

namespace health {

namespace {

constexpr const char* digest_row = "restored-copy";

// The user's own work, apart from settings.
constexpr const char* own_payloads[] = {"agents",
                                        "projects",
                                        "memory",
                                        "conversations",
                                        "messages",
                                        "organization",
                                        "attachments WHERE id<>'promotion-media-runtime-host'"};

// Every sealing begins with fresh random bytes, so their sum changes whenever a record is written.
std::string contents_digest(store::Connection& db) {
    std::uint64_t sum = 0;
    for (const char* const payloads : own_payloads) {
        store::Rows rows = db.query("SELECT substr(payload,1,8) FROM main." + std::string{payloads});
        while (rows.next())
            sum += store::payload_digest(rows.text(0));
    }
    store::Rows settings = db.query("SELECT substr(payload,1,8),id FROM main.settings");
    while (settings.next()) {
        if (!store::is_automatic_setting(settings.text(1))) sum += store::payload_digest(settings.text(0));
    }
    return std::to_string(sum);
}

}  // namespace

void save_contents_digest(store::Connection& db) {
    store::force_save_record(db, store::Table::settings,
                             {{"id", digest_row}, {"contents", contents_digest(db)}});
}

bool is_unchanged_copy(store::Connection& db) {
    const store::Record stored = store::load_record(db, store::Table::settings, digest_row);
    return stored && base::text_equals(*stored, "contents", contents_digest(db));
}

}  // namespace health
