#include "phone/relay/workers.h"

namespace phone {

Workers::Workers(int count) {
    for (int i = 0; i < count; ++i)
        threads_.emplace_back([this](const std::stop_token& stop) { run(stop); });
}

Workers::~Workers() {
    for (std::jthread& thread : threads_)
        thread.request_stop();
}

void Workers::add(Work work) {
    std::unique_lock held{mutex_};
    taken_.wait(held, [&]() NEEDS_LOCK(mutex_) { return waiting_.size() < threads_.size(); });
    waiting_.push_back(std::move(work));
    added_.notify_one();
}

void Workers::run(const std::stop_token& stop) {
    for (;;) {
        Work work;
        {
            std::unique_lock held{mutex_};
            if (!added_.wait(held, stop, [&]() NEEDS_LOCK(mutex_) { return !waiting_.empty(); }) ||
                stop.stop_requested())
                return;
            work = std::move(waiting_.front());
            waiting_.pop_front();
            taken_.notify_one();
        }
        try {
            work(stop);
        } catch (const std::exception&) {
            // The phone gets no response and repeats its request.
        }
    }
}

}  // namespace phone
