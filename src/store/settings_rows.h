#pragma once

#include "store/connection.h"

namespace store {

// All that others than its owner have to know about a kind of settings row stands in one table, in
// settings_rows.cpp: who writes it, what is seen of it, what becomes of it when an account goes or the app
// was cut off. Rows that are nothing special need no entry.

// For rows that only their own window or workflow writes: fails with the sentence that names it.
void check_page_may_write(const Json& row);

// A row as the page may see it, and as it may leave this computer in an export. Null for a row that stays
// private.
Record visible_setting(const Record& row);
Record exported_setting(const Record& row);

// What the page keeps of a row all the time (short_snapshot.h); null also for what the program notes for
// itself.
Record kept_setting(const Record& row);

// What was still running when the app ended says so from now on.
void mark_interrupted_settings(Connection& db);

// What stood for work or connections at the moment of a copy is put to rest when that is restored.
void settle_restored_settings(Connection& db);

void forget_account_in_settings(Connection& db, std::string_view account);

}  // namespace store
