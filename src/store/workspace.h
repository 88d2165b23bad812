#pragma once

#include <filesystem>
#include <memory>

#include "base/fair_mutex.h"
#include "platform/file_lock.h"
#include "store/connection.h"
#include "store/log_upkeep.h"
#include "store/startup.h"

namespace store {

// The one database of a profile, behind one lock that serves in order of arrival. Everything that reads or
// writes it first takes the lock and hands the connection on, so nobody locks twice:
//
//     auto db = workspace.lock();
//     save_record(*db, Table::agents, agent);
class Workspace {
  public:
    // Opens or creates the file and settles what an earlier run left unfinished. `later` are the steps of
    // other rooms, taken in their order after the store's own. Nothing is written before `may_write` returns:
    // a check of the file can go on meanwhile.
    explicit Workspace(
        const std::filesystem::path& file, const std::vector<StartupStep>& later = {},
        const std::function<void()>& may_write = [] {});

    class Guard {
      public:
        explicit Guard(Workspace& workspace);
        ~Guard();
        Guard(const Guard&) = delete;
        Connection& operator*() const { return *workspace_.connection_; }
        Connection* operator->() const { return workspace_.connection_.get(); }

      private:
        Workspace& workspace_;
    };
    // After a rollback that failed, the next lock checks the database first, and may refuse.
    Guard lock() { return Guard{*this}; }

    // For background work that holds the lock in short steps: whether somebody is waiting for it.
    bool is_wanted() { return mutex_.is_wanted(); }

    // Between the steps of background work that writes very much, without the lock: the disk keeps up.
    void wait_for_disk() { log_->wait_while_long(); }

    // Held by whoever commits an import or clears one away; taken before the lock.
    std::mutex& importing() { return importing_; }

    const std::filesystem::path& file() const { return file_; }
    bool was_first() const { return first_.has_value(); }  // to open the file for writing

  private:
    void clear_left_imports(const std::stop_token& stop);

    std::filesystem::path file_;
    // Only the first to open the file for writing settles what was left unfinished: beside it, that work may
    // be going on.
    std::optional<platform::FileLock> first_;
    base::FairMutex mutex_;
    std::unique_ptr<Connection> connection_;
    std::unique_ptr<LogUpkeep> log_;
    std::mutex importing_;
    std::jthread clearing_;  // what an import left that was under way when the program ended
};

// A second, reading connection to the same file, for heavy reading and for tool servers.
std::unique_ptr<Connection> open_read_only(const std::filesystem::path& file);

// The one way to copy a workspace that may be in use. Imports that are under way stay out of the copy.
void copy_workspace(const std::filesystem::path& file, const std::filesystem::path& copy);

// Whether a database has all the tables of a workspace.
bool has_schema(Connection& db);

}  // namespace store
