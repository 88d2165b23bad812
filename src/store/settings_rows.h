#pragma once

#include <initializer_list>
#include <memory>
#include <span>
#include <string_view>

#include "store/connection.h"

namespace store {

// Returns what may be seen of a row: the row itself, a reduced copy, or null.
using View = Record (*)(const Record& row);

Record hide_row(const Record& row);

// Completes a row written by the page, or fails with a message that tells what is wrong with it.
using Check = void (*)(Connection& db, Json& row, const Record& stored);

// View that applies `rewrite` to a copy of the row.
template <void (*rewrite)(Json& row)>
Record rewrite_row(const Record& row) {
    Json shown = *row;
    rewrite(shown);
    return std::make_shared<const Json>(std::move(shown));
}

// Effect of deleting an account on its settings rows.
enum class OnAccountDeletion {
    keep,
    remove,         // the row whose id ends with the account's id
    clear_account,  // clears the row's account and model
};

// Rules for one kind of settings row: who writes it, what the page sees of it, and what happens to it when an
// account is deleted or the app is interrupted. They are in the `settings_rows.h` of the folder that owns the
// row. Ordinary rows need no entry.
struct SettingsRow {
    std::string_view id;                          // with ":" at the end, it is a prefix
    std::string_view kind = {};                   // also applies to rows of this `kind`
    const char* write_error = nullptr;            // error message if the page writes such a row
    Check check = nullptr;                        // runs before the page's row replaces the stored one
    View shown = nullptr;                         // null: the whole row
    View cached = nullptr;                        // what the page caches; null: same as `shown`
    void (*on_interrupted)(Json& row) = nullptr;  // updates a running row after the app has ended
    void (*on_restored)(Json& row) = nullptr;     // updates the row in a restored backup
    bool survives_restore = false;                // never taken from a backup
    bool is_automatic = false;                    // written by the app without an action of the user
    OnAccountDeletion on_account_deletion = OnAccountDeletion::keep;
};

inline constexpr const char* repair_report = "repair-report";  // shown until the user has `seen` it

inline constexpr const char* managed_by_app = "This record is managed by the application";

// Placeholders for secrets and tokens in rows that are shown.
bool has_text(const Json& value);
const char* secret_placeholder(const Json& value);
void mask_token(Json& row);
void restore_token(Json& row, const Record& stored);  // the page never receives the token

void switch_off(Json& row);

// Registers the rows of all other folders; those of the store are built in. Call before opening a workspace.
void set_settings_rows(std::initializer_list<std::span<const SettingsRow>> rows_by_folder);

// Returns the page's row as it is to be stored. Fails with a message if the row is invalid, or if such rows
// can only be written by other commands or the app itself.
Json checked_setting(Connection& db, Json row);

// Returns what the page may see of the row, null if it is private.
Record visible_setting(const Record& row);

// Returns what the page caches of the row (workspace_changes.h), also null for rows that only the app uses.
Record cached_setting(const Record& row);

// Marks rows that were still running when the app ended as interrupted.
void mark_interrupted_settings(Connection& db);

// Update rows of a restored backup that describe work or connections at the time of the backup.
void adapt_restored_settings(Connection& db);
void adapt_restored_setting(Json& row);

// Replaces rows that must never come from a backup by those of the workspace `current`. Deletes them if that
// doesn't have them.
void keep_current_settings(Connection* current, Connection& copy);

bool setting_survives_restore(std::string_view id);

// Whether a change of the row is not an action of the user.
bool is_automatic_setting(std::string_view id);

void remove_account_from_settings(Connection& db, std::string_view account);

}  // namespace store
