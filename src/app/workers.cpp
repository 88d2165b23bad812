#include "app/workers.h"

namespace app {

Workers::~Workers() {
    {
        const std::lock_guard held{mutex_};
        ending_ = true;
    }
    arrived_.notify_all();
    for (std::thread& thread : threads_)
        thread.join();
}

void Workers::run(std::function<void()> work) {
    {
        const std::lock_guard held{mutex_};
        waiting_.push_back(std::move(work));
        if (waiting_.size() > idle_ && threads_.size() < most_)
            threads_.emplace_back([this] { this->work(); });
    }
    arrived_.notify_one();
}

bool Workers::wait_until(std::chrono::steady_clock::time_point deadline) {
    std::unique_lock held{mutex_};
    return finished_.wait_until(held, deadline, [&] { return waiting_.empty() && idle_ == threads_.size(); });
}

void Workers::work() {
    std::unique_lock held{mutex_};
    while (true) {
        ++idle_;
        if (waiting_.empty()) finished_.notify_all();
        arrived_.wait(held, [&] { return ending_ || !waiting_.empty(); });
        --idle_;
        if (waiting_.empty()) return;
        std::function<void()> work = std::move(waiting_.front());
        waiting_.pop_front();
        held.unlock();
        work();
        work = nullptr;  // what it held may end here, but not under the lock
        held.lock();
    }
}

}  // namespace app
