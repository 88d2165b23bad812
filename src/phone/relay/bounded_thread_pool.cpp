#include "phone/relay/bounded_thread_pool.h"

namespace phone {

BoundedThreadPool::BoundedThreadPool(int count) {
    for (int i = 0; i < count; ++i)
        threads_.emplace_back([this](const std::stop_token& stop) { run(stop); });
}

BoundedThreadPool::~BoundedThreadPool() {
    for (std::jthread& thread : threads_)
        thread.request_stop();
}

void BoundedThreadPool::add(Work work) {
    std::unique_lock lock{mutex_};
    removed_.wait(lock, [&]() NEEDS_LOCK(mutex_) { return queue_.size() < threads_.size(); });
    queue_.push_back(std::move(work));
    added_.notify_one();
}

void BoundedThreadPool::run(const std::stop_token& stop) {
    for (;;) {
        Work work;
        {
            std::unique_lock lock{mutex_};
            if (!added_.wait(lock, stop, [&]() NEEDS_LOCK(mutex_) { return !queue_.empty(); }) ||
                stop.stop_requested())
                return;
            work = std::move(queue_.front());
            queue_.pop_front();
            removed_.notify_one();
        }
        try {
            work(stop);
        } catch (const std::exception&) {
            // The phone gets no response and repeats its request.
        }
    }
}

}  // namespace phone
