#pragma once

#include <initializer_list>
#include <memory>
#include <span>
#include <string_view>

#include "store/connection.h"

namespace store {

// Returns what may be seen of a row: the row itself, a reduced copy, or null.
using View = Record (*)(const Record& row);

Record nothing(const Record& row);

// Completes a row written by the page, or fails with a message that tells what is wrong with it.
using Check = void (*)(Connection& db, Json& row, const Record& stored);

template <void (*rewrite)(Json& row)>
Record rewritten(const Record& row) {
    Json shown = *row;
    rewrite(shown);
    return std::make_shared<const Json>(std::move(shown));
}

// Effect of deleting an account on its settings rows.
enum class WithoutAccount {
    stays,
    goes,      // the row whose id ends with the account's id
    has_none,  // clears the row's account and model
};

// Rules for one kind of settings row: who writes it, what the page sees of it, and what happens to it when an
// account is deleted or the app is interrupted. They are in the `settings_rows.h` of the folder that owns the
// row. Ordinary rows need no entry.
struct SettingsRow {
    std::string_view id;                       // with ":" at the end, it is a prefix
    std::string_view kind = {};                // also applies to rows of this `kind`
    const char* refusal = nullptr;             // error message if the page writes such a row
    Check checked = nullptr;                   // runs before the page's row replaces the stored one
    View shown = nullptr;                      // null: the whole row
    View kept = nullptr;                       // what the page caches; null: same as `shown`
    void (*interrupted)(Json& row) = nullptr;  // updates a running row after the app has ended
    void (*restored)(Json& row) = nullptr;     // updates the row in a restored backup
    bool is_todays = false;                    // never taken from a backup
    bool is_unasked = false;                   // written by the app without an action of the user
    WithoutAccount without_account = WithoutAccount::stays;
};

inline constexpr const char* repair_report = "repair-report";  // shown until the user has `seen` it

inline constexpr const char* by_the_app = "This record is managed by the application";

// Placeholders for secrets and tokens in rows that are shown.
bool has_text(const Json& value);
const char* saved_or_empty(const Json& value);
void mask_token(Json& row);
void keep_token(Json& row, const Record& stored);  // the page never receives the token

void switch_off(Json& row);

// Registers the rows of all other folders; those of the store are built in. Call before opening a workspace.
void set_settings_rows(std::initializer_list<std::span<const SettingsRow>> of_rooms);

// Returns the page's row as it is to be stored. Fails with a message if the row is invalid, or if such rows
// can only be written by other commands or the app itself.
Json checked_setting(Connection& db, Json row);

// Returns what the page may see of the row, null if it is private.
Record visible_setting(const Record& row);

// Returns what the page caches of the row (short_snapshot.h), also null for rows that only the app uses.
Record kept_setting(const Record& row);

// Marks rows that were still running when the app ended as interrupted.
void mark_interrupted_settings(Connection& db);

// Update rows of a restored backup that describe work or connections at the time of the backup.
void settle_restored_settings(Connection& db);
void settle_restored_setting(Json& row);

// Replaces rows that must never come from a backup by those of the workspace `today`. Deletes them if that
// doesn't have them.
void keep_todays_settings(Connection* today, Connection& copy);

bool is_todays_setting(std::string_view id);

// Whether a change of the row is not an action of the user.
bool is_written_unasked(std::string_view id);

void forget_account_in_settings(Connection& db, std::string_view account);

}  // namespace store
