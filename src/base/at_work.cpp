#include "base/at_work.h"

#include <mutex>

#include "base/guarded.h"

namespace base {

namespace {

std::mutex mutex;
std::list<std::string> all GUARDED_BY(mutex);

}  // namespace

AtWork::AtWork(std::string name) {
    const std::lock_guard held{mutex};
    entry_ = all.insert(all.end(), std::move(name));
}

AtWork::~AtWork() {
    const std::lock_guard held{mutex};
    all.erase(entry_);
}

std::vector<std::string> AtWork::names() {
    const std::lock_guard held{mutex};
    return {all.begin(), all.end()};
}

}  // namespace base
