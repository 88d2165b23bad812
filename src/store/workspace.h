#pragma once

#include <filesystem>
#include <memory>

#include "base/fair_mutex.h"
#include "platform/file_lock.h"
#include "store/checkpointer.h"
#include "store/connection.h"
#include "store/startup.h"

namespace store {

// The database of a profile, protected by a lock that is granted in order of arrival. Code takes the lock
// before it reads or writes and passes the connection on, so that nobody locks twice:
//
//     auto db = workspace.lock();
//     save_record(*db, Table::agents, agent);
class Workspace {
  public:
    // Opens or creates the file and cleans up what an earlier run left unfinished. `other_steps`: startup
    // steps of other folders, run in order after those of the store. Nothing is written until `may_write`
    // returns, so that a check of the file can run in parallel.
    explicit Workspace(
        const std::filesystem::path& file, const std::vector<StartupStep>& other_steps = {},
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
    // After a failed rollback, the next lock() checks the database first and may throw.
    Guard lock() { return Guard{*this}; }

    // Whether another thread waits for the lock. For background work that holds it in short steps.
    bool has_waiters() { return mutex_.has_waiters(); }

    // Waits until the disk has caught up. For bulk writes in the background: call between steps, without the
    // lock.
    void wait_for_disk() { checkpointer_->wait_for_checkpoint(); }

    // Held while an import is committed or removed. Lock order: before the workspace lock.
    std::mutex& import_mutex() { return import_mutex_; }

    const std::filesystem::path& file() const { return file_; }
    // Whether this process was the first to open the file for writing.
    bool is_first_process() const { return first_process_lock_.has_value(); }

  private:
    void remove_leftover_imports(const std::stop_token& stop);

    std::filesystem::path file_;
    // Held by the first process that opens the file for writing. Only that one cleans up unfinished work,
    // which may still be running in another process.
    std::optional<platform::FileLock> first_process_lock_;
    base::FairMutex mutex_;
    std::unique_ptr<Connection> connection_;
    std::unique_ptr<Checkpointer> checkpointer_;
    std::mutex import_mutex_;
    std::jthread import_cleanup_;  // removes imports interrupted by the end of the program
};

// Opens a second, read-only connection to the file, for long reads and for tool servers.
std::unique_ptr<Connection> open_read_only(const std::filesystem::path& file);

// The only safe way to copy a workspace that may be in use. Unfinished imports are left out.
void copy_workspace(const std::filesystem::path& file, const std::filesystem::path& copy);

// Whether a database has all the tables of a workspace.
bool has_schema(Connection& db);

}  // namespace store
