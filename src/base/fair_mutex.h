#pragma once

#include <condition_variable>
#include <deque>
#include <mutex>
#include <utility>

namespace base {

// Mutex that serves waiting threads in order of arrival. With a plain mutex, a waiter can starve behind a
// loop that locks it again and again. Each waiter is woken once, when its turn comes.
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
        // Passes ownership to the next waiter, so `is_taken_` stays true. Notifies under the lock, since the
        // waiter is destroyed as soon as it continues.
        Waiter& next = *waiting_.front();
        waiting_.pop_front();
        next.has_turn = true;
        next.woken.notify_one();
    }
    bool is_wanted() {  // whether another thread is waiting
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
