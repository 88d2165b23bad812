#pragma once

#include "store/records.h"

namespace store {

class Workspace;

// Chats and their messages have tables of their own.
struct Unreadable {
    std::string table;  // "conversations" also for what the person decided about one
    std::string id;     // of a message its row
    auto operator<=>(const Unreadable&) const = default;
};

// Records that cannot be opened keep nobody from the others: lists leave them out, here it is noted so that
// the person is told, and they stay in the file as they are until the workspace is repaired.
Record open_or_leave_out(Connection& db, Table table, std::string_view id, std::string_view sealed);  // null
void note_unreadable(Connection& db, Table table, std::string_view id);
void note_unreadable(Connection& db, const Unreadable& row);
void forget_unreadable(Connection& db, Table table, std::string_view id);  // it was deleted
void forget_unreadable(Connection& db, const Unreadable& row);
std::vector<std::string> list_unreadable(Connection& db);  // a name for each, the same one after each start

// A connection of one's own for what takes a while. At its end the workspace, whose lock nobody here may hold
// then, is told what it had to leave out.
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

// Whoever found no such record must not write another one in its place. Fails as its opening does.
void refuse_unreadable(Connection& db, Table table, std::string_view id);

}  // namespace store
