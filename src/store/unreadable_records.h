#pragma once

#include "store/records.h"

namespace store {

class Workspace;

// A row that can't be opened. The table is given by name, since those of chats and messages are not in Table.
struct UnreadableRow {
    std::string table;  // "conversations" also stands for `organization`
    std::string id;     // the rowid of a message
    auto operator<=>(const UnreadableRow&) const = default;
};

// Handles records that can't be opened without blocking the others: lists omit them, the user is told, and
// they stay in the file until the workspace is repaired. open_or_skip() returns null for them.
Record open_or_skip(Connection& db, Table table, std::string_view id, std::string_view sealed);
void mark_unreadable(Connection& db, Table table, std::string_view id);
void mark_unreadable(Connection& db, const UnreadableRow& row);
void unmark_unreadable(Connection& db, Table table, std::string_view id);  // after its deletion
void unmark_unreadable(Connection& db, const UnreadableRow& row);
std::vector<std::string> list_unreadable(Connection& db);  // a name for each, the same after every start

// A separate connection for long reads. The destructor reports unreadable records to the workspace, so the
// caller must not hold the workspace lock then.
class ReadConnection {
  public:
    explicit ReadConnection(Workspace& workspace);
    ~ReadConnection();
    ReadConnection(const ReadConnection&) = delete;
    Connection& operator*() { return own_; }

  private:
    Workspace& workspace_;
    Connection own_;
};

// Fails if the record exists but can't be opened. Call before writing a record that was not found.
void require_readable(Connection& db, Table table, std::string_view id);

}  // namespace store
