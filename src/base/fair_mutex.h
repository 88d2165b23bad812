#pragma once

#include <condition_variable>
#include <deque>
#include <mutex>
#include <utility>

namespace base {

// Serves in order of arrival: with a plain mutex a waiter can starve behind a loop that takes it again and
// again. Each waiter is woken once, when its turn has come.
class FairMutex {
  public:
    void lock() {
        std::unique_lock held{mutex_};
        if (!std::exchange(is_taken_, true)) return;
        Waiter self;
        waiting_.push_back(&self);
        self.woken.wait(held, [&] { return self.has_turn; });
    }
    bool try_lock() {
        const std::lock_guard held{mutex_};
        return !std::exchange(is_taken_, true);
    }
    void unlock() {
        const std::lock_guard held{mutex_};
        if (waiting_.empty()) {
            is_taken_ = false;
            return;
        }
        // It stays taken, for the next one. Woken under the lock: the waiter lives only until it goes on.
        Waiter& next = *waiting_.front();
        waiting_.pop_front();
        next.has_turn = true;
        next.woken.notify_one();
    }
    bool is_wanted() {  // whether somebody waits behind the holder
        const std::lock_guard held{mutex_};
        return !waiting_.empty();
    }

  private:
    struct Waiter {
        std::condition_variable woken;
        bool has_turn = false;
    };
    std::mutex mutex_;
    std::deque<Waiter*> waiting_;
    bool is_taken_ = false;
};

}  // namespace base
