#pragma once

#include <atomic>
#include <mutex>

#include "base/background.h"
#include "base/fair_mutex.h"
#include "store/connection.h"

namespace store {

// SQLite writes everything into a log first and folds that into the file when it has grown. It would do so
// inside a commit, while everybody waits for the lock; this does it beside them, on a connection of its own.
class LogUpkeep {
  public:
    // `lock` guards the writer.
    LogUpkeep(Connection& writer, base::FairMutex& lock);
    ~LogUpkeep();
    LogUpkeep(const LogUpkeep&) = delete;

    // For who writes very much in short steps, between them and without the lock: waits while the log is far
    // ahead of the file. What was not synced yet has to be by the next who saves a record.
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
    std::atomic<int> folded_ = 0;  // of them, when somebody last looked
    std::mutex folding_;
    std::function<void()> fold_soon_;
    base::Background background_;  // last: it uses what stands above
};

}  // namespace store
