#include "providers/steering.h"

#include <condition_variable>
#include <map>

#include "base/guarded.h"

namespace providers {

struct Mailbox::Box {
    std::mutex mutex;
    std::condition_variable changed;
    bool open GUARDED_BY(mutex) = true;
    std::deque<std::string> waiting GUARDED_BY(mutex);
    std::vector<std::string> all GUARDED_BY(mutex);
};

namespace {

std::mutex registry_mutex;

template <class Box>
std::map<std::string, std::shared_ptr<Box>, std::less<>>& registry() {
    static std::map<std::string, std::shared_ptr<Box>, std::less<>> boxes;
    return boxes;
}

}  // namespace

Mailbox::Mailbox(std::string run_id) : box_(std::make_shared<Box>()), run_id_(std::move(run_id)) {
    const std::lock_guard lock{registry_mutex};
    registry<Box>()[run_id_] = box_;  // a restarted run replaces its earlier box
}

Mailbox::~Mailbox() {
    close();
}

std::optional<std::string> Mailbox::next() {
    std::unique_lock lock{box_->mutex};
    box_->changed.wait(lock, [&]() NEEDS_LOCK(box_->mutex) { return !box_->open || !box_->waiting.empty(); });
    if (box_->waiting.empty()) return std::nullopt;
    std::string text = std::move(box_->waiting.front());
    box_->waiting.pop_front();
    return text;
}

std::vector<std::string> Mailbox::close() {
    {
        const std::lock_guard lock{registry_mutex};
        const auto found = registry<Box>().find(run_id_);
        if (found != registry<Box>().end() && found->second == box_) registry<Box>().erase(found);
    }
    const std::lock_guard lock{box_->mutex};
    box_->open = false;
    box_->changed.notify_all();
    return box_->all;
}

bool steer(std::string_view run_id, std::string_view text) {
    std::shared_ptr<Mailbox::Box> box;
    {
        const std::lock_guard lock{registry_mutex};
        const auto found = registry<Mailbox::Box>().find(run_id);
        if (found == registry<Mailbox::Box>().end()) return false;
        box = found->second;
    }
    const std::lock_guard lock{box->mutex};
    if (!box->open) return false;
    box->waiting.emplace_back(text);
    box->all.emplace_back(text);
    box->changed.notify_all();
    return true;
}

}  // namespace providers
