#include "store/settings_rows.h"

#include <algorithm>

#include "base/failure.h"
#include "base/redact.h"
#include "base/text.h"
#include "base/time.h"
#include "store/records.h"

namespace store {

namespace {

constexpr SettingsRow store_rows[] = {
    {.id = "local-preferences", .shown = hide_row, .is_automatic = true},
    {.id = "seed-complete", .cached = hide_row, .is_automatic = true},
    {.id = "placeholder-accounts-dropped", .cached = hide_row, .is_automatic = true},
    {.id = "runs-trimmed", .cached = hide_row, .is_automatic = true},
    {.id = repair_report, .on_restored = [](Json& row) { row["seen"] = true; }, .is_automatic = true},
    {.id = "lost-last-writes", .on_restored = [](Json& row) { row["seen"] = true; }, .is_automatic = true},
    {.id = "restored-copy", .write_error = managed_by_app, .cached = hide_row, .is_automatic = true},
    {.id = "migration:", .kind = "migration", .cached = hide_row, .is_automatic = true},
    {.id = "ui-language", .is_automatic = true},
};

std::vector<SettingsRow> all{std::begin(store_rows), std::end(store_rows)};

bool matches(const SettingsRow& entry, const Json& row) {
    if (!entry.kind.empty() && base::text_equals(row, "kind", entry.kind)) return true;
    const std::string_view id = base::text(row, "id");
    return entry.id.ends_with(':') ? id.starts_with(entry.id) : id == entry.id;
}

bool contains_secret(const Json& value) {
    if (!value.is_structured()) return false;
    const auto items = value.items();
    return std::any_of(items.begin(), items.end(), [&](const auto& member) {
        const Json& item = member.value();
        const bool is_filled = has_text(item) || (item.is_structured() && !item.empty());
        return (value.is_object() && is_filled && base::is_credential_name(member.key())) ||
               contains_secret(item);
    });
}

// If several entries match a row, only what all of them allow is shown.
Record apply_views(const Record& row, View (*view_of)(const SettingsRow& entry)) {
    Record shown = row;
    bool is_known = false;
    for (const SettingsRow& entry : all) {
        if (!matches(entry, *row)) continue;
        is_known = true;
        if (const View view = view_of(entry)) shown = view(shown);
        if (!shown) return nullptr;
    }
    // No entry defines how to show this secret.
    if (!is_known && contains_secret(*row)) return nullptr;
    return shown;
}

void mark_interrupted(Connection& db, const SettingsRow& entry, const RecordFilter& running) {
    const std::vector<Record> records = find_records(db, Table::settings, running);
    if (records.empty()) return;
    Savepoint savepoint{db, "interrupted"};
    for (const Record& record : records) {
        Json row = *record;
        row["status"] = "interrupted";
        entry.on_interrupted(row);
        save_record(db, Table::settings, row);
    }
    savepoint.release();
}

}  // namespace

Record hide_row(const Record&) {
    return nullptr;
}

bool has_text(const Json& value) {
    return value.is_string() && !value.get_ref<const std::string&>().empty();
}

const char* secret_placeholder(const Json& value) {
    return has_text(value) ? "saved" : "";
}

void mask_token(Json& row) {
    row["token"] = secret_placeholder(base::member(row, "token"));
}

void restore_token(Json& row, const Record& stored) {
    const std::string_view given = base::text(row, "token");
    if (given.empty() || given == "saved") row["token"] = stored ? base::member(*stored, "token") : Json();
}

void switch_off(Json& row) {
    row["enabled"] = false;
}

void set_settings_rows(std::initializer_list<std::span<const SettingsRow>> rows_by_folder) {
    all.assign(std::begin(store_rows), std::end(store_rows));
    for (const auto& rows : rows_by_folder)
        all.insert(all.end(), rows.begin(), rows.end());
}

Json checked_setting(Connection& db, Json row) {
    for (const SettingsRow& entry : all) {
        if (entry.write_error && matches(entry, row)) throw Failure{entry.write_error};
    }
    for (const SettingsRow& entry : all) {
        if (entry.check && matches(entry, row))
            entry.check(db, row, load_record_strict(db, Table::settings, base::text(row, "id")));
    }
    return row;
}

Record visible_setting(const Record& row) {
    return apply_views(row, [](const SettingsRow& entry) { return entry.shown; });
}

Record cached_setting(const Record& row) {
    Record kept = visible_setting(row);
    for (const SettingsRow& entry : all) {
        if (kept && entry.cached && matches(entry, *row)) kept = entry.cached(kept);
    }
    return kept;
}

void mark_interrupted_settings(Connection& db) {
    for (const SettingsRow& entry : all) {
        if (!entry.on_interrupted) continue;
        mark_interrupted(db, entry, {.kind = entry.kind, .statuses = {"running"}});
        mark_interrupted(db, entry, {.id_prefix = entry.id, .statuses = {"running"}});
    }
}

void adapt_restored_setting(Json& row) {
    for (const SettingsRow& entry : all) {
        if (entry.on_restored && matches(entry, row)) entry.on_restored(row);
    }
}

void adapt_restored_settings(Connection& db) {
    for (const Record& record : load_records(db, Table::settings)) {
        Json row = *record;
        adapt_restored_setting(row);
        if (row != *record) save_record(db, Table::settings, row);
    }
}

void keep_current_settings(Connection* current, Connection& copy) {
    for (const SettingsRow& entry : all) {
        if (!entry.survives_restore) continue;
        if (const Record row = current ? load_if_intact(*current, Table::settings, entry.id) : nullptr) {
            save_record(copy, Table::settings, *row);
        } else {
            force_delete_record(copy, Table::settings, entry.id);
        }
    }
}

bool setting_survives_restore(std::string_view id) {
    return std::ranges::any_of(
        all, [&](const SettingsRow& entry) { return entry.survives_restore && entry.id == id; });
}

bool is_automatic_setting(std::string_view id) {
    const Json row{{"id", id}};
    return std::ranges::any_of(all, [&](const SettingsRow& entry) {
        return (entry.is_automatic || entry.survives_restore) && matches(entry, row);
    });
}

void remove_account_from_settings(Connection& db, std::string_view account) {
    for (const SettingsRow& entry : all) {
        if (entry.on_account_deletion == OnAccountDeletion::remove) {
            force_delete_record(db, Table::settings, std::string{entry.id}.append(account));
        } else if (entry.on_account_deletion == OnAccountDeletion::clear_account) {
            for (const Record& record :
                 find_records(db, Table::settings, {.kind = entry.kind, .account = account})) {
                Json row = *record;
                row["accountId"] = row["model"] = "";
                save_record(db, Table::settings, row);
            }
        }
    }
}

}  // namespace store
