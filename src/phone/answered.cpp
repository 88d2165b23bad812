#include "phone/answered.h"

namespace phone {

Json Answered::once(const std::string& name, const std::function<Json()>& work) {
    constexpr std::size_t most = 100;
    if (name.empty()) return work();
    std::packaged_task<Json()> task{work};
    std::unique_lock held{mutex_};
    const auto known = std::ranges::find(answers_, name, &Known::name);
    const bool is_first = known == answers_.end();
    const std::shared_future<Json> answer = is_first ? task.get_future().share() : known->answer;
    if (is_first) answers_.push_back({name, answer});
    if (answers_.size() > most) answers_.pop_front();
    held.unlock();
    if (is_first) task();
    try {
        return answer.get();
    } catch (...) {
        held.lock();
        std::erase_if(answers_, [&](const Known& one) { return one.name == name; });
        throw;  // the failure is not kept, so that the next try runs again
    }
}

}  // namespace phone
