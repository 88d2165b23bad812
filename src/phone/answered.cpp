#include "phone/answered.h"

namespace phone {

Json Answered::once(const std::string& name, const std::function<Json()>& work) {
    constexpr std::size_t most = 100;
    if (name.empty()) return work();
    std::packaged_task<Json()> task{work};
    std::unique_lock held{mutex_};
    if (answers_.size() == most) answers_.clear();
    const auto [known, is_first] = answers_.try_emplace(name, task.get_future());
    const std::shared_future<Json> answer = known->second;
    held.unlock();
    if (is_first) task();
    try {
        return answer.get();
    } catch (...) {
        held.lock();
        answers_.erase(name);  // whoever tries again has mended something
        throw;
    }
}

}  // namespace phone
