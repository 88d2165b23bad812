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

using Moment = std::chrono::steady_clock::time_point;
std::atomic<Moment> started;  // reset when the start time is recorded

[[noreturn]] void end_with_message() {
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

void begin_process() {
    started = std::chrono::steady_clock::now();
    platform::give_memory_back();
    platform::keep_memory_private();
    std::signal(SIGPIPE, SIG_IGN);
    std::set_terminate(end_with_message);
}

void record_start_time(store::Connection& db) {
    const Moment began = started.exchange(Moment{});
    if (began == Moment{}) return;
    const auto took = std::chrono::steady_clock::now() - began;
    const Json entry{{"ms", std::chrono::duration_cast<std::chrono::milliseconds>(took).count()},
                     {"version", platform::version},
                     {"at", base::now_seconds()}};
    const store::Record stored = store::load_record(db, store::Table::settings, "startup-times");
    Json recent = stored ? base::array(*stored, "recent") : Json::array();
    recent.push_back(entry);
    while (recent.size() > 10)
        recent.erase(recent.begin());
    store::save_anew(db, store::Table::settings,
                     {{"id", "startup-times"}, {"kind", "startup-times"}, {"recent", std::move(recent)}});
}

}  // namespace app
