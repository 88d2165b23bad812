#include "store/active_work.h"

namespace store {

ActiveWork::Entry::Entry(Entry&& other) noexcept
    : owner_(std::exchange(other.owner_, nullptr)),
      key_(std::move(other.key_)),
      source_(std::move(other.source_)) {}

ActiveWork::Entry::~Entry() {
    if (!owner_) return;
    const std::lock_guard lock{owner_->mutex_};
    const auto found = owner_->work_.find(key_);
    // A newer entry may have taken over the key; it stays.
    if (found != owner_->work_.end() && found->second.source == source_) owner_->work_.erase(found);
}

std::string ActiveWork::Entry::stop_reason() const {
    const std::lock_guard lock{owner_->mutex_};
    const auto found = owner_->work_.find(key_);
    return found != owner_->work_.end() && found->second.source == source_ ? found->second.reason
                                                                           : std::string{};
}

ActiveWork::Entry ActiveWork::add_entry(std::string key) {
    Work& work = work_[key] = Work{};
    return Entry{*this, std::move(key), work.source};
}

ActiveWork::Entry ActiveWork::begin(std::string key) {
    const std::lock_guard lock{mutex_};
    return add_entry(std::move(key));
}

std::optional<ActiveWork::Entry> ActiveWork::try_begin(std::string key) {
    const std::lock_guard lock{mutex_};
    if (work_.contains(key)) return std::nullopt;
    return add_entry(std::move(key));
}

std::optional<ActiveWork::Entry> ActiveWork::begin_exclusive(std::string key) {
    const std::lock_guard lock{mutex_};
    if (!work_.empty()) return std::nullopt;
    return add_entry(std::move(key));
}

bool ActiveWork::stop(std::string_view key, std::string reason) {
    std::stop_source source{std::nostopstate};
    {
        const std::lock_guard lock{mutex_};
        const auto found = work_.find(key);
        if (found == work_.end()) return false;
        source = found->second.source;
        // Keeps the first reason: shutdown also stops work that the user has already stopped.
        if (!source.stop_requested()) found->second.reason = std::move(reason);
    }
    source.request_stop();  // runs callbacks, so the lock is released first
    return true;
}

bool ActiveWork::contains(std::string_view key) const {
    const std::lock_guard lock{mutex_};
    return work_.find(key) != work_.end();
}

std::vector<std::string> ActiveWork::keys(std::string_view prefix) const {
    const std::lock_guard lock{mutex_};
    std::vector<std::string> found;
    for (auto at = work_.lower_bound(prefix); at != work_.end() && at->first.starts_with(prefix); ++at) {
        found.push_back(at->first.substr(prefix.size()));
    }
    return found;
}

}  // namespace store
