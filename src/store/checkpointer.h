#pragma once

#include <atomic>
#include <mutex>

#include "base/background.h"
#include "base/fair_mutex.h"
#include "store/connection.h"

namespace store {

// Runs the checkpoints of the write-ahead log on a separate connection. SQLite would run them inside a
// commit, while everybody waits for the lock.
class Checkpointer {
  public:
    // `lock` guards `writer`.
    Checkpointer(Connection& writer, base::FairMutex& lock);
    ~Checkpointer();
    Checkpointer(const Checkpointer&) = delete;

    // Waits while the log is far ahead of the file. For bulk writes in short steps: call between the steps,
    // without the lock. Limits the unsynced data, for which the next save of a record has to wait.
    void wait_for_checkpoint();

  private:
    void on_commit(int pages);
    int pages_to_checkpoint() const;
    void checkpoint();
    void checkpoint_once();

    Connection& writer_;
    base::FairMutex& lock_;
    Connection own_;
    std::atomic<int> pages_ = 0;         // in the log
    std::atomic<int> checkpointed_ = 0;  // pages of it already copied into the file
    std::mutex checkpoint_mutex_;
    std::function<void()> checkpoint_soon_;
    base::Background background_;  // last, since it uses the members above
};

}  // namespace store
