#pragma once

#include <initializer_list>
#include <memory>
#include <span>
#include <string_view>

#include "store/connection.h"

namespace store {

// What may be seen of a row: the row itself, a copy with less in it, or null.
using View = Record (*)(const Record& row);

Record nothing(const Record& row);

// Completes what the page writes, or fails with the sentence that says what is wrong with it.
using Check = void (*)(Connection& db, Json& row, const Record& stored);

template <void (*rewrite)(Json& row)>
Record rewritten(const Record& row) {
    Json shown = *row;
    rewrite(shown);
    return std::make_shared<const Json>(std::move(shown));
}

// What becomes of the rows of an account that is removed.
enum class WithoutAccount {
    stays,
    goes,      // the row whose id ends with the account's
    has_none,  // it names none any more, nor a model
};

// All that others than its owner have to know about a kind of settings row: who writes it, what is seen of
// it, what becomes of it when an account goes or the app was cut off. It stands in the `settings_rows.h` of
// the room that owns the row. Rows that are nothing special need no entry.
struct SettingsRow {
    std::string_view id;                       // what ends with ":" begins the ids of many
    std::string_view kind = {};                // rows with this `kind` belong here too, whatever their id
    const char* refusal = nullptr;             // what the page reads instead of writing one
    Check checked = nullptr;                   // before the page's row takes the place of the stored one
    View shown = nullptr;                      // null: whole
    View kept = nullptr;                       // by the page all the time; null: what is shown
    void (*interrupted)(Json& row) = nullptr;  // what a running one says after the app ended
    void (*restored)(Json& row) = nullptr;     // what becomes of it in a copy that is restored
    bool is_todays = false;                    // no copy brings it back: it stays as it is now
    bool is_unasked = false;                   // the app writes it while the person only looks around
    WithoutAccount without_account = WithoutAccount::stays;
};

inline constexpr const char* repair_report = "repair-report";  // until the person has `seen` it

inline constexpr const char* by_the_app = "This record is managed by the application";

// For rows with secrets: what is shown in place of one, and of a token.
bool has_text(const Json& value);
const char* saved_or_empty(const Json& value);
void mask_token(Json& row);
void keep_token(Json& row, const Record& stored);  // which the page has never seen

void switch_off(Json& row);

// The rows of all rooms but the store's own, which are always known. Before a workspace opens.
void set_settings_rows(std::initializer_list<std::span<const SettingsRow>> of_rooms);

// The page's row as it is stored. Fails with the sentence that says what is wrong with it, or which window or
// workflow alone writes such rows.
Json checked_setting(Connection& db, Json row);

// A row as the page may see it. Null for a row that stays private.
Record visible_setting(const Record& row);

// What the page keeps of a row all the time (short_snapshot.h); null also for what the program notes for
// itself.
Record kept_setting(const Record& row);

// What was still running when the app ended says so from now on.
void mark_interrupted_settings(Connection& db);

// What stood for work or connections at the moment of a copy is put to rest when that is restored.
void settle_restored_settings(Connection& db);
void settle_restored_setting(Json& row);

// What no copy may bring back is as in the workspace that the copy replaces. Where nobody knows that any
// more, it goes.
void keep_todays_settings(Connection* today, Connection& copy);

bool is_todays_setting(std::string_view id);

// Whether a change of that row tells nothing of what the person did.
bool is_written_unasked(std::string_view id);

void forget_account_in_settings(Connection& db, std::string_view account);

}  // namespace store
