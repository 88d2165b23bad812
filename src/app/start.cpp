#include "app/start.h"

#include <atomic>
#include <chrono>
#include <csignal>
#include <cstdio>
#include <exception>
#include <tavrel_version.h>
#include <unistd.h>

#include "app/about.h"
#include "base/json.h"
#include "base/time.h"
#include "platform/memory.h"
#include "store/records.h"

namespace app {

namespace {

using TimePoint = std::chrono::steady_clock::time_point;
std::atomic<TimePoint> started;  // reset when the start time is recorded

[[noreturn]] void exit_with_error() {
    try {
        if (const auto failure = std::current_exception()) std::rethrow_exception(failure);
        std::fputs("The program stopped\n", stderr);
    } catch (const std::exception& failure) {
        std::fprintf(stderr, "%s\n", failure.what());
    } catch (...) {
        std::fputs("The program stopped\n", stderr);
    }
    ::_exit(101);
}

}  // namespace

void initialize_process() {
    started = std::chrono::steady_clock::now();
    platform::configure_allocator();
    platform::keep_memory_private();
    std::signal(SIGPIPE, SIG_IGN);
    std::set_terminate(exit_with_error);
}

void record_startup_duration(store::Connection& db) {
    const TimePoint start_time = started.exchange(TimePoint{});
    if (start_time == TimePoint{}) return;
    const auto duration = std::chrono::steady_clock::now() - start_time;
    const Json entry{{"ms", std::chrono::duration_cast<std::chrono::milliseconds>(duration).count()},
                     {"version", platform::version},
                     {"at", base::now_seconds()}};
    const store::Record stored = store::load_record(db, store::Table::settings, "startup-times");
    Json recent = stored ? base::array(*stored, "recent") : Json::array();
    recent.push_back(entry);
    while (recent.size() > 10)
        recent.erase(recent.begin());
    store::force_save_record(
        db, store::Table::settings,
        {{"id", "startup-times"}, {"kind", "startup-times"}, {"recent", std::move(recent)}});
}

}  // namespace app
