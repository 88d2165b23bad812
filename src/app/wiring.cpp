// Connects the subsystems: passes each one the functions that it needs from others. Only this file knows all
// of them.
#include "accounts/services.h"
#include "app/assets/assets.h"
#include "app/background_work.h"
#include "app/run_steps.h"
#include "app/services.h"
#include "app/session.h"
#include "automation/workflow_run.h"
#include "browser/run_tools.h"
#include "promotion/media_preparation.h"
#include "promotion/networks/networks.h"
#include "providers/acp/acp.h"
#include "providers/agent_programs.h"
#include "providers/antigravity.h"
#include "providers/sign_in_status.h"
#include "runs/approval_check.h"
#include "runs/changes.h"
#include "runs/notification.h"
#include "runs/task_execution.h"
#include "store/health/startup_check.h"
#include "tools/approvals.h"

namespace app {

namespace {

runs::ExecutionOptions execution_options(const store::Profile& profile) {
    return {.run_turn =
                [](providers::Run& run) {
                    runs::check_approval(run);
                    return providers::run_turn(run);
                },
            .open_approvals =
                [&profile](std::string_view run) {
                    std::vector<std::string> ids;
                    for (const Json& request : tools::waiting_requests(profile.folder, run))
                        ids.emplace_back(base::text(request, "id"));
                    return ids;
                }};
}

// Returns the speech recognition for video captions.
media::Speech caption_recognition(speech::Engine& engine) {
    return {
        .check = [&engine] { engine.require_speech_model(); },
        .transcribe =
            [&engine](const std::vector<float>& sound, const std::optional<std::string>& language,
                      const std::stop_token& stop) {
                std::vector<media::SpokenPiece> pieces;
                for (speech::Segment& word : engine.transcribe_captions(sound, language.value_or(""), stop))
                    pieces.push_back({std::move(word.text), word.start, word.end});
                return pieces;
            }};
}

}  // namespace

Services::Services(Session& session)
    : workspace(health::open_workspace(session.folder(),
                                       {runs::mark_doubtful_copies, automation::revert_interrupted_starts,
                                        automation::restore_waiting_workflows})),
      profile{session.folder(), *workspace, session.desktop, active, session.events},
      sign_ins(profile, accounts.locks),
      search(*workspace),
      queue{profile,
            [this, options = execution_options(profile)](Json task, store::ActiveWork::Entry work) {
                runs::execute_task(profile, queue, options, std::move(task), std::move(work));
            }},
      speech(session.data_folder(), session.folder(), session.events),
      media{profile,
            [recognition = caption_recognition(speech.engine)](const store::Profile& profile, const Json& job,
                                                               const std::stop_token& stop) {
                return promotion::prepare_media_job(profile, job, stop, recognition);
            }},
      publisher{profile, networks::all()},
      phone{{profile, queue, speech.engine, {assets::keys, assets::find}}} {
    register_run_steps();
    browser::set_browsers(&browsers);
    runs::set_lock_check(
        [this] { return base::flag(app_lock.status(*workspace, profile.desktop), "locked"); });
    accounts.discover_by_method = {
        {"api", [](const Json& account, const auto& key,
                   const auto& stop) { return accounts::discover_service(account, key, stop); }},
        {"ollama", [](const Json& account, const auto&,
                      const auto& stop) { return accounts::discover_ollama(account, stop); }},
        {"acp", [this](const Json& account, const auto&,
                       const auto& stop) { return providers::discover_acp(profile, account, stop); }},
        {"zozeva", [](const auto&...) { return accounts::discover_zozeva(); }},
    };
    accounts.reporters["api"] = {accounts::observe_service};
    accounts.reporters["antigravity"] = {
        [folder = session.folder()](const Json&, const auto&, const std::stop_token& stop) {
            return providers::observe_antigravity(folder, stop);
        }};
    for (const providers::AgentProgram& program : providers::agent_programs()) {
        accounts.discover_by_method.emplace(
            program.method.name,
            [folder = session.folder(), &program](const Json& account, const auto& key, const auto& stop) {
                return program.discover ? program.discover(folder, account, key, stop)
                                        : providers::discover_sign_in(folder, account, stop);
            });
        if (!program.observe) continue;
        accounts.reporters[program.method.name] = {
            [folder = session.folder(), &program](const Json& account, const auto&,
                                                  const std::stop_token& stop) {
                return program.observe(folder, account, stop);
            },
            program.observe_timeout, program.finds_expiry,
            [folder = session.folder(), &program](const std::stop_token& stop) {
                if (program.fetch_newer) program.fetch_newer(folder, stop);
            }};
    }
    start_background_work(*this);
}

}  // namespace app
