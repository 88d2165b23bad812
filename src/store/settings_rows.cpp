#include "store/settings_rows.h"

#include <algorithm>

#include "base/failure.h"
#include "base/redact.h"
#include "base/text.h"
#include "base/time.h"
#include "store/records.h"

namespace store {

namespace {

constexpr SettingsRow own[] = {
    {.id = "local-preferences", .shown = nothing, .is_unasked = true},
    {.id = "seed-complete", .kept = nothing, .is_unasked = true},
    {.id = "placeholder-accounts-dropped", .kept = nothing, .is_unasked = true},
    {.id = "runs-trimmed", .kept = nothing, .is_unasked = true},
    {.id = repair_report, .restored = [](Json& row) { row["seen"] = true; }, .is_unasked = true},
    {.id = "lost-last-writes", .restored = [](Json& row) { row["seen"] = true; }, .is_unasked = true},
    {.id = "restored-copy", .refusal = by_the_app, .kept = nothing, .is_unasked = true},
    {.id = "migration:", .kind = "migration", .kept = nothing, .is_unasked = true},
    {.id = "ui-language", .is_unasked = true},
};

std::vector<SettingsRow> all{std::begin(own), std::end(own)};

bool fits(const SettingsRow& entry, const Json& row) {
    if (!entry.kind.empty() && base::is_text(row, "kind", entry.kind)) return true;
    const std::string_view id = base::text(row, "id");
    return entry.id.ends_with(':') ? id.starts_with(entry.id) : id == entry.id;
}

bool holds_secret(const Json& value) {
    if (!value.is_structured()) return false;
    const auto items = value.items();
    return std::any_of(items.begin(), items.end(), [&](const auto& member) {
        const Json& held = member.value();
        const bool is_filled = has_text(held) || (held.is_structured() && !held.empty());
        return (value.is_object() && is_filled && base::names_credential(member.key())) || holds_secret(held);
    });
}

// If several entries match a row, only what all of them allow is shown.
Record seen(const Record& row, View (*view_of)(const SettingsRow& entry)) {
    Record shown = row;
    bool is_known = false;
    for (const SettingsRow& entry : all) {
        if (!fits(entry, *row)) continue;
        is_known = true;
        if (const View view = view_of(entry)) shown = view(shown);
        if (!shown) return nullptr;
    }
    // No entry defines how to show this secret.
    if (!is_known && holds_secret(*row)) return nullptr;
    return shown;
}

void interrupt(Connection& db, const SettingsRow& entry, const Choice& running) {
    const std::vector<Record> records = find_records(db, Table::settings, running);
    if (records.empty()) return;
    Savepoint savepoint{db, "interrupted"};
    for (const Record& record : records) {
        Json row = *record;
        row["status"] = "interrupted";
        entry.interrupted(row);
        save_record(db, Table::settings, row);
    }
    savepoint.release();
}

}  // namespace

Record nothing(const Record&) {
    return nullptr;
}

bool has_text(const Json& value) {
    return value.is_string() && !value.get_ref<const std::string&>().empty();
}

const char* saved_or_empty(const Json& value) {
    return has_text(value) ? "saved" : "";
}

void mask_token(Json& row) {
    row["token"] = saved_or_empty(base::member(row, "token"));
}

void keep_token(Json& row, const Record& stored) {
    const std::string_view given = base::text(row, "token");
    if (given.empty() || given == "saved") row["token"] = stored ? base::member(*stored, "token") : Json();
}

void switch_off(Json& row) {
    row["enabled"] = false;
}

void set_settings_rows(std::initializer_list<std::span<const SettingsRow>> of_rooms) {
    all.assign(std::begin(own), std::end(own));
    for (const auto& rows : of_rooms)
        all.insert(all.end(), rows.begin(), rows.end());
}

Json checked_setting(Connection& db, Json row) {
    for (const SettingsRow& entry : all) {
        if (entry.refusal && fits(entry, row)) throw Failure{entry.refusal};
    }
    for (const SettingsRow& entry : all) {
        if (entry.checked && fits(entry, row))
            entry.checked(db, row, load_needed(db, Table::settings, base::text(row, "id")));
    }
    return row;
}

Record visible_setting(const Record& row) {
    return seen(row, [](const SettingsRow& entry) { return entry.shown; });
}

Record kept_setting(const Record& row) {
    Record kept = visible_setting(row);
    for (const SettingsRow& entry : all) {
        if (kept && entry.kept && fits(entry, *row)) kept = entry.kept(kept);
    }
    return kept;
}

void mark_interrupted_settings(Connection& db) {
    for (const SettingsRow& entry : all) {
        if (!entry.interrupted) continue;
        interrupt(db, entry, {.kind = entry.kind, .statuses = {"running"}});
        interrupt(db, entry, {.id_prefix = entry.id, .statuses = {"running"}});
    }
}

void settle_restored_setting(Json& row) {
    for (const SettingsRow& entry : all) {
        if (entry.restored && fits(entry, row)) entry.restored(row);
    }
}

void settle_restored_settings(Connection& db) {
    for (const Record& record : load_records(db, Table::settings)) {
        Json row = *record;
        settle_restored_setting(row);
        if (row != *record) save_record(db, Table::settings, row);
    }
}

void keep_todays_settings(Connection* today, Connection& copy) {
    for (const SettingsRow& entry : all) {
        if (!entry.is_todays) continue;
        if (const Record row = today ? load_if_sound(*today, Table::settings, entry.id) : nullptr) {
            save_record(copy, Table::settings, *row);
        } else {
            delete_for_person(copy, Table::settings, entry.id);
        }
    }
}

bool is_todays_setting(std::string_view id) {
    return std::ranges::any_of(all,
                               [&](const SettingsRow& entry) { return entry.is_todays && entry.id == id; });
}

bool is_written_unasked(std::string_view id) {
    const Json row{{"id", id}};
    return std::ranges::any_of(all, [&](const SettingsRow& entry) {
        return (entry.is_unasked || entry.is_todays) && fits(entry, row);
    });
}

void forget_account_in_settings(Connection& db, std::string_view account) {
    for (const SettingsRow& entry : all) {
        if (entry.without_account == WithoutAccount::goes) {
            delete_for_person(db, Table::settings, std::string{entry.id}.append(account));
        } else if (entry.without_account == WithoutAccount::has_none) {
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
