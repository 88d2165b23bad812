#include "phone/response_cache.h"

namespace phone {

Json ResponseCache::run_once(const std::string& request_id, const std::function<Json()>& work) {
    constexpr std::size_t max_responses = 100;
    if (request_id.empty()) return work();
    std::packaged_task<Json()> task{work};
    std::unique_lock lock{mutex_};
    const auto cached = std::ranges::find(responses_, request_id, &CachedResponse::request_id);
    const bool is_first = cached == responses_.end();
    const std::shared_future<Json> response = is_first ? task.get_future().share() : cached->response;
    if (is_first) responses_.push_back({request_id, response});
    if (responses_.size() > max_responses) responses_.pop_front();
    lock.unlock();
    if (is_first) task();
    try {
        return response.get();
    } catch (...) {
        lock.lock();
        std::erase_if(responses_, [&](const CachedResponse& one) { return one.request_id == request_id; });
        throw;  // the failure is not kept, so that the next try runs again
    }
}

}  // namespace phone
