#pragma once

#include "store/records.h"

namespace store {

class Workspace;

// A row that can't be opened. The table is given by name, since those of chats and messages are not in Table.
struct Unreadable {
    std::string table;  // "conversations" also stands for `organization`
    std::string id;     // the rowid of a message
    auto operator<=>(const Unreadable&) const = default;
};

// Handles records that can't be opened without blocking the others: lists omit them, the user is told, and
// they stay in the file until the workspace is repaired. open_or_leave_out() returns null for them.
Record open_or_leave_out(Connection& db, Table table, std::string_view id, std::string_view sealed);
void note_unreadable(Connection& db, Table table, std::string_view id);
void note_unreadable(Connection& db, const Unreadable& row);
void forget_unreadable(Connection& db, Table table, std::string_view id);  // after its deletion
void forget_unreadable(Connection& db, const Unreadable& row);
std::vector<std::string> list_unreadable(Connection& db);  // a name for each, the same after every start

// A separate connection for long reads. The destructor reports unreadable records to the workspace, so the
// caller must not hold the workspace lock then.
class Reader {
  public:
    explicit Reader(Workspace& workspace);
    ~Reader();
    Reader(const Reader&) = delete;
    Connection& operator*() { return own_; }

  private:
    Workspace& workspace_;
    Connection own_;
};

// Fails if the record exists but can't be opened. Call before writing a record that was not found.
void refuse_unreadable(Connection& db, Table table, std::string_view id);

}  // namespace store
