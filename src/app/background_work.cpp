// Starts the tasks that run in the background while the app is open.
#include "app/background_work.h"

#include "accounts/refresh.h"
#include "agents/requests.h"
#include "app/services.h"
#include "app/stale_files.h"
#include "base/time.h"
#include "chat/deletion.h"
#include "memory/document_index.h"
#include "platform/seal.h"
#include "promotion/publishing/answer_posts.h"
#include "promotion/utc_offset.h"
#include "providers/acp/account_migration.h"
#include "providers/acp/session_cleanup.h"
#include "providers/agent_jobs.h"
#include "providers/session_archive.h"
#include "runs/after_run.h"
#include "runs/changes.h"
#include "runs/unsaved_runs.h"
#include "store/disk_space.h"
#include "store/trimming.h"
#include "vision/requests.h"

namespace app {

using namespace std::chrono_literals;

void start_background_work(Services& services) {
    base::Background& background = services.background;
    const std::filesystem::path& folder = services.profile.folder;

    services.accounts.request_program_fetch = background.on_demand([&services](const std::stop_token& stop) {
        if (accounts::fetch_missing_programs(*services.workspace, services.accounts, stop))
            services.profile.events("quarn:task-progress", {{"status", "accounts-updated"}});
    });
    background.every(1min, [&services, is_start = true](const std::stop_token& stop) mutable {
        if (std::exchange(is_start, false)) return;  // startup is busy enough, and the last values are stored
        providers::acp::migrate_model_efforts(*services.workspace);
        accounts::refresh_due_accounts(*services.workspace, services.accounts, stop);
    });
    background.once([&feedback = services.feedback](const std::stop_token& stop) {
        for (auto pause = 1min; base::wait(pause, stop); pause = 15min)
            feedback.send_queued(stop);
    });
    background.every(5s, [](const std::stop_token&) { platform::restore_key_file(); });
    background.every(10min, providers::stale_job_cleanup(folder));
    background.once(providers::archive_leftover_sessions(folder));
    background.once(providers::acp::clean_up_interrupted_sessions(folder));
    vision::set_round_trigger(background.on_demand(vision::board_request_worker(services.profile)));
    background.once([next_parts = runs::continue_interrupted_answers(services.profile, services.queue),
                     requests = agents::finish_interrupted_requests(services.profile, services.queue)](
                        const std::stop_token& stop) {
        next_parts(stop);  // first, since other agents may wait for these answers
        requests(stop);
    });
    background.once(chat::delete_leftover_files(services.profile));
    background.once(stale_file_cleanup(services.profile));
    // Reads documents ahead, so that the first request needn't wait for it.
    background.once([&workspace = *services.workspace](const std::stop_token& stop) {
        while (!stop.stop_requested() && memory::read_next_document(workspace)) {
        }
    });
    background.once([&schedules = services.schedules](const std::stop_token& stop) { schedules.run(stop); });
    background.once([&profile = services.profile](const std::stop_token& stop) {
        runs::save_unsaved_runs(profile);
        runs::record_missing_changes(profile, stop);
    });
    background.every(24h, [&workspace = services.profile.workspace](const std::stop_token& stop) {
        store::trim_old_runs(workspace, stop);
    });
    background.every(1min,
                     [&engine = services.speech.engine](const std::stop_token&) { engine.unload_if_idle(); });
    background.every(1min, [&workspace = services.profile.workspace](const std::stop_token& stop) {
        store::shrink_workspace(workspace, stop);
    });
    background.once(
        [&phone = services.phone](const std::stop_token& stop) { phone.start_phone_access_at_launch(stop); });
    background.once(publishing::queue_posts_of_missed_answers(services.profile));
    background.every(
        30s, [&publisher = services.publisher, last = std::int64_t{}](const std::stop_token& stop) mutable {
            // Skip the first pass after a start or standby: the network has just come up, and DNS may not
            // work yet.
            const std::int64_t now = base::now_seconds();
            if (now - std::exchange(last, now) > 90) return;
            publisher.send_due_posts(promotion::system_utc_offset_minutes(), stop);
        });
    background.every(750ms, [&media = services.media](const std::stop_token&) { media.run_pass(); });
}

}  // namespace app
