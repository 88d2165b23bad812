#include "base/running_task.h"

#include <mutex>

#include "base/guarded.h"

namespace base {

namespace {

std::mutex mutex;
std::list<std::string> running_tasks GUARDED_BY(mutex);

}  // namespace

RunningTask::RunningTask(std::string name) {
    const std::lock_guard lock{mutex};
    entry_ = running_tasks.insert(running_tasks.end(), std::move(name));
}

RunningTask::~RunningTask() {
    const std::lock_guard lock{mutex};
    running_tasks.erase(entry_);
}

std::vector<std::string> RunningTask::names() {
    const std::lock_guard lock{mutex};
    return {running_tasks.begin(), running_tasks.end()};
}

}  // namespace base
