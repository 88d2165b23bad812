// Starts the tasks that run in the background while the app is open.
#include "app/background_work.h"

#include "accounts/refresh.h"
#include "agents/requests.h"
#include "app/services.h"
#include "app/sweep.h"
#include "base/time.h"
#include "chat/housekeeping.h"
#include "memory/document_index.h"
#include "platform/seal.h"
#include "promotion/clock.h"
#include "promotion/publishing/answer_posts.h"
#include "providers/acp/earlier_accounts.h"
#include "providers/acp/kept_talks.h"
#include "providers/agent_jobs.h"
#include "providers/put_away.h"
#include "runs/after_run.h"
#include "runs/changes.h"
#include "runs/kept_runs.h"
#include "store/disk_room.h"
#include "store/trimming.h"
#include "vision/requests.h"

namespace app {

using namespace std::chrono_literals;

void start_background_work(Services& services) {
    base::Background& background = services.background;
    const std::filesystem::path& folder = services.profile.folder;

    services.accounts.note_missing_program = background.when_asked([&services](const std::stop_token& stop) {
        if (accounts::fetch_missing_programs(*services.workspace, services.accounts, stop))
            services.profile.events("quarn:task-progress", {{"status", "accounts-updated"}});
    });
    background.every(1min, [&services, is_start = true](const std::stop_token& stop) mutable {
        if (std::exchange(is_start, false)) return;  // startup is busy enough, and the last values are stored
        providers::acp::tell_efforts_apart(*services.workspace);
        accounts::keep_accounts_up(*services.workspace, services.accounts, stop);
    });
    background.once([&feedback = services.feedback](const std::stop_token& stop) {
        for (auto pause = 1min; base::wait(pause, stop); pause = 15min)
            feedback.send_waiting(stop);
    });
    background.every(5s, [](const std::stop_token&) { platform::keep_key(); });
    background.every(10min, providers::job_sweep(folder));
    background.once(providers::put_away_left(folder));
    background.once(providers::acp::forget_left_talks(folder));
    vision::set_next_round(background.when_asked(vision::carry_out_board_requests(services.profile)));
    background.once(
        [next_parts = runs::next_parts_left(services.profile, services.queue),
         requests = agents::requests_left(services.profile, services.queue)](const std::stop_token& stop) {
            next_parts(stop);  // first, since other agents may wait for these answers
            requests(stop);
        });
    background.once(chat::clear_away_left(services.profile));
    background.once(sweep(services.profile));
    // Reads documents ahead, so that the first request needn't wait for it.
    background.once([&workspace = *services.workspace](const std::stop_token& stop) {
        while (!stop.stop_requested() && memory::read_next_document(workspace)) {
        }
    });
    background.once([&schedules = services.schedules](const std::stop_token& stop) { schedules.run(stop); });
    background.once([&profile = services.profile](const std::stop_token& stop) {
        runs::save_kept_runs(profile);
        runs::note_left_changes(profile, stop);
    });
    background.every(24h, [&workspace = services.profile.workspace](const std::stop_token& stop) {
        store::trim_old_runs(workspace, stop);
    });
    background.every(1min, [&engine = services.speech.engine](const std::stop_token&) { engine.rest(); });
    background.every(1min, [&workspace = services.profile.workspace](const std::stop_token& stop) {
        store::give_back_room(workspace, stop);
    });
    background.once(
        [&phone = services.phone](const std::stop_token& stop) { phone.start_phone_access_at_launch(stop); });
    background.once(publishing::answers_left(services.profile));
    background.every(
        30s, [&publisher = services.publisher, last = std::int64_t{}](const std::stop_token& stop) mutable {
            // Skip the first pass after a start or standby: the network has just come up, and DNS may not
            // work yet.
            const std::int64_t now = base::now_seconds();
            if (now - std::exchange(last, now) > 90) return;
            publisher.send_due(promotion::minutes_from_utc_here(), stop);
        });
    background.every(750ms, [&media = services.media](const std::stop_token&) { media.look(); });
}

}  // namespace app
