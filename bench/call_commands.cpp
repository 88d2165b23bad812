// Measures what the bridge adds to a command, compared with passing a value to another thread and back.
#include <cstdio>
#include <cstdlib>
#include <future>

#include "app/access.h"
#include "app/assets/assets.h"
#include "app/bridge.h"
#include "measure.h"
#include "no_desktop.h"

namespace {

template <class Call>
double median_of(Call&& call) {
    std::vector<double> times;
    for (int i = 0; i < 20'001; ++i) {
        std::promise<void> answered;
        times.push_back(bench::milliseconds([&] {
            call(answered);
            answered.get_future().wait();
        }));
    }
    std::nth_element(times.begin(), times.begin() + 10'000, times.end());
    return times[10'000] * 1000;
}

}  // namespace

int main() {
    bench::NoDesktop desktop;
    app::Setup setup;
    setup.status.error = "without a workspace";
    app::Session session{std::move(setup), desktop, {}};
    app::Bridge bridge{session};
    const auto call = [&](const char* command) {
        return median_of([&, command](std::promise<void>& answered) {
            bridge.call(assets::origin, app::main_window, command, "{}",
                        [&](const app::CallResult&) { answered.set_value(); });
        });
    };
    const auto hand_over = [](app::ThreadPool& workers) {
        return median_of([&](auto& answered) { workers.run([&] { answered.set_value(); }); });
    };
    app::ThreadPool one{1};
    app::ThreadPool many;
    std::printf("a quick command              %6.1f µs, the way to its thread alone %6.1f µs\n",
                call("app_version"), hand_over(one));
    std::printf("a command on its own thread  %6.1f µs, the way to its thread alone %6.1f µs\n",
                call("startup_database_status"), hand_over(many));
}
