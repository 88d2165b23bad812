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

constexpr unsigned most_loose_objects = 400;
constexpr unsigned most_packs = 50;

platform::Outcome run(const fs::path& store, const Arguments& arguments, const std::stop_token& stop) {
    return platform::run_program(git_program(store, {store, {}}, arguments), {},
                                 {.time = std::chrono::hours{24}, .output = 1 << 20, .stop = stop});
}

unsigned read_count(std::string_view report, std::string_view label) {
    for (const auto line : base::lines(report)) {
        if (!line.starts_with(label)) continue;
        if (const auto count = base::read_number<unsigned>(base::trim(line.substr(label.size()))))
            return *count;
    }
    return 0;
}

void maintain(const fs::path& store, const std::stop_token& stop) {
    base::sync_disk_of(store);
    // One pass at a time, also across processes. The store itself is not locked.
    const auto lock = platform::FileLock::try_take(store / "maintenance.lock");
    if (!lock) return;
    const auto report = run(store, {"count-objects", "-v"}, stop);
    const bool is_tidy = read_count(report.output, "count: ") <= most_loose_objects &&
                         read_count(report.output, "packs: ") <= most_packs;
    if (report.status != 0 || is_tidy) return;
    // Unlike "gc", this also packs objects without a commit, which would otherwise trigger the next pass
    // immediately.
    run(store, {"repack", "--geometric=2", "-d", "-l", "-q"}, stop);
}

class Maintenance {
  public:
    Maintenance() : thread_([this](const std::stop_token& stop) { work(stop); }) {}

    void add(const fs::path& store) {
        const std::lock_guard held{mutex_};
        if (std::find(waiting_.begin(), waiting_.end(), store) == waiting_.end()) waiting_.push_back(store);
        changed_.notify_all();
    }

    void finish() {
        std::unique_lock held{mutex_};
        changed_.wait(held, [&]() NEEDS_LOCK(mutex_) { return waiting_.empty() && !is_busy_; });
    }

  private:
    void work(const std::stop_token& stop) {
        std::unique_lock held{mutex_};
        while (changed_.wait(held, stop, [&]() NEEDS_LOCK(mutex_) { return !waiting_.empty(); })) {
            const auto store = std::move(waiting_.front());
            waiting_.pop_front();
            is_busy_ = true;
            held.unlock();
            try {
                maintain(store, stop);
            } catch (const std::exception&) {  // the next restore point triggers it again
            }
            held.lock();
            is_busy_ = false;
            changed_.notify_all();
        }
    }

    std::mutex mutex_;
    std::condition_variable_any changed_;
    std::deque<fs::path> waiting_ GUARDED_BY(mutex_);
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
