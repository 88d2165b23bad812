#include "restore_points/maintenance.h"

#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>

#include "base/files.h"
#include "base/guarded.h"
#include "base/numbers.h"
#include "base/text.h"
#include "restore_points/git.h"

namespace restore_points {

namespace fs = std::filesystem;

namespace {

constexpr unsigned max_loose_objects = 400;
constexpr unsigned max_packs = 50;

platform::Outcome run(const fs::path& store, const Arguments& arguments, const std::stop_token& stop) {
    return platform::run_program(git_program(store, {store, {}}, arguments), {},
                                 {.timeout = std::chrono::hours{24}, .output = 1 << 20, .stop = stop});
}

unsigned read_count(std::string_view report, std::string_view label) {
    for (const auto line : base::lines(report)) {
        if (!line.starts_with(label)) continue;
        if (const auto count = base::parse_number<unsigned>(base::trim(line.substr(label.size()))))
            return *count;
    }
    return 0;
}

void maintain(const fs::path& store, const std::stop_token& stop) {
    base::sync_disk_of(store);
    // One pass at a time, also across processes. The store itself is not locked.
    const auto lock = platform::FileLock::try_acquire(store / "maintenance.lock");
    if (!lock) return;
    const auto report = run(store, {"count-objects", "-v"}, stop);
    const bool is_tidy = read_count(report.output, "count: ") <= max_loose_objects &&
                         read_count(report.output, "packs: ") <= max_packs;
    if (report.status != 0 || is_tidy) return;
    // Unlike "gc", this also packs objects without a commit, which would otherwise trigger the next pass
    // immediately.
    run(store, {"repack", "--geometric=2", "-d", "-l", "-q"}, stop);
}

class Maintenance {
  public:
    Maintenance() : thread_([this](const std::stop_token& stop) { work(stop); }) {}

    void add(const fs::path& store) {
        const std::lock_guard lock{mutex_};
        if (std::find(pending_.begin(), pending_.end(), store) == pending_.end()) pending_.push_back(store);
        changed_.notify_all();
    }

    void finish() {
        std::unique_lock lock{mutex_};
        changed_.wait(lock, [&]() NEEDS_LOCK(mutex_) { return pending_.empty() && !is_busy_; });
    }

  private:
    void work(const std::stop_token& stop) {
        std::unique_lock lock{mutex_};
        while (changed_.wait(lock, stop, [&]() NEEDS_LOCK(mutex_) { return !pending_.empty(); })) {
            const auto store = std::move(pending_.front());
            pending_.pop_front();
            is_busy_ = true;
            lock.unlock();
            try {
                maintain(store, stop);
            } catch (const std::exception&) {  // the next restore point triggers it again
            }
            lock.lock();
            is_busy_ = false;
            changed_.notify_all();
        }
    }

    std::mutex mutex_;
    std::condition_variable_any changed_;
    std::deque<fs::path> pending_ GUARDED_BY(mutex_);
    bool is_busy_ GUARDED_BY(mutex_) = false;
    std::jthread thread_;
};

Maintenance& maintenance() {
    static Maintenance only;
    return only;
}

}  // namespace

void maintain_later(const fs::path& store) {
    maintenance().add(store);
}

void finish_maintenance() {
    maintenance().finish();
}

}  // namespace restore_points
