#pragma once

#include <atomic>
#include <mutex>

#include "base/background.h"
#include "base/fair_mutex.h"
#include "store/connection.h"

namespace store {

// Runs the checkpoints of the write-ahead log on a separate connection. SQLite would run them inside a
// commit, while everybody waits for the lock.
class LogUpkeep {
  public:
    // `lock` guards `writer`.
    LogUpkeep(Connection& writer, base::FairMutex& lock);
    ~LogUpkeep();
    LogUpkeep(const LogUpkeep&) = delete;

    // Waits while the log is far ahead of the file. For bulk writes in short steps: call between the steps,
    // without the lock. Limits the unsynced data, for which the next save of a record has to wait.
    void wait_while_long();

  private:
    void note_commit(int pages);
    int unfolded_pages() const;
    void fold();
    void fold_once();

    Connection& writer_;
    base::FairMutex& lock_;
    Connection own_;
    std::atomic<int> pages_ = 0;   // in the log
    std::atomic<int> folded_ = 0;  // pages of it already copied into the file
    std::mutex folding_;
    std::function<void()> fold_soon_;
    base::Background background_;  // last, since it uses the members above
};

}  // namespace store
