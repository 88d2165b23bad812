#pragma once

#include <condition_variable>
#include <cstdint>
#include <mutex>

namespace base {

// Serves in order of arrival. With a plain mutex a waiter can starve behind a loop that takes it again and
// again.
class FairMutex {
  public:
    void lock() {
        std::unique_lock held{mutex_};
        const std::uint64_t ticket = next_++;
        turn_.wait(held, [&] { return ticket == serving_; });
    }
    bool try_lock() {
        const std::lock_guard held{mutex_};
        if (next_ != serving_) return false;
        ++next_;
        return true;
    }
    void unlock() {
        {
            const std::lock_guard held{mutex_};
            ++serving_;
        }
        turn_.notify_all();
    }
    bool is_wanted() {  // whether somebody waits behind the holder
        const std::lock_guard held{mutex_};
        return next_ - serving_ > 1;
    }

  private:
    std::mutex mutex_;
    std::condition_variable turn_;
    std::uint64_t next_ = 0;
    std::uint64_t serving_ = 0;
};

}  // namespace base
