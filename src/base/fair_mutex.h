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
        if (!std::exchange(is_locked_, true)) return;
        Waiter self;
        waiters_.push_back(&self);
        self.woken.wait(held, [&] { return self.owns_lock; });
    }
    bool try_lock() {
        const std::lock_guard held{mutex_};
        return !std::exchange(is_locked_, true);
    }
    void unlock() {
        const std::lock_guard held{mutex_};
        if (waiters_.empty()) {
            is_locked_ = false;
            return;
        }
        // Passes ownership to the next waiter, so `is_locked_` stays true. Notifies under the lock, since the
        // waiter is destroyed as soon as it continues.
        Waiter& next = *waiters_.front();
        waiters_.pop_front();
        next.owns_lock = true;
        next.woken.notify_one();
    }
    bool has_waiters() {  // whether another thread is waiting
        const std::lock_guard held{mutex_};
        return !waiters_.empty();
    }

  private:
    struct Waiter {
        std::condition_variable woken;
        bool owns_lock = false;
    };
    std::mutex mutex_;
    std::deque<Waiter*> waiters_;
    bool is_locked_ = false;
};

}  // namespace base
