// Connects the subsystems: passes each one the functions that it needs from others. Only this file knows all
// of them.
#include "accounts/services.h"
#include "app/assets/assets.h"
#include "app/background_work.h"
#include "app/life_of_a_run.h"
#include "app/services.h"
#include "app/session.h"
#include "automation/workflow_run.h"
#include "browser/tool_of_a_run.h"
#include "promotion/media_preparation.h"
#include "promotion/networks/networks.h"
#include "providers/acp/acp.h"
#include "providers/agent_programs.h"
#include "providers/antigravity.h"
#include "providers/sign_in_status.h"
#include "runs/approval_check.h"
#include "runs/carry_out.h"
#include "runs/changes.h"
#include "runs/notification.h"
#include "store/health/startup_check.h"
#include "tools/approvals.h"

namespace app {

namespace {

runs::Means means_of_runs(const store::Profile& profile) {
    return {.take_turn =
                [](providers::Run& run) {
                    runs::check_approval(run);
                    return providers::run_turn(run);
                },
            .questions =
                [&profile](std::string_view run) {
                    std::vector<std::string> ids;
                    for (const Json& request : tools::waiting_requests(profile.folder, run))
                        ids.emplace_back(base::text(request, "id"));
                    return ids;
                }};
}

// Returns the speech recognition for video captions.
media::Speech speech_in_videos(speech::Engine& engine) {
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
    : workspace(
          health::open_workspace(session.folder(), {runs::doubt_earlier_copies, automation::take_back_starts,
                                                    automation::bring_back_waiting_workflows})),
      profile{session.folder(), *workspace, session.desktop, active, session.events},
      sign_ins(profile, accounts.busy),
      search(*workspace),
      queue{profile,
            [this, means = means_of_runs(profile)](Json task, store::ActiveWork::Entry work) {
                runs::carry_out(profile, queue, means, std::move(task), std::move(work));
            }},
      speech(session.data_folder(), session.folder(), session.events),
      media{profile,
            [heard = speech_in_videos(speech.engine)](const store::Profile& profile, const Json& job,
                                                      const std::stop_token& stop) {
                return promotion::prepare_media_job(profile, job, stop, heard);
            }},
      publisher{profile, networks::all()},
      phone{{profile, queue, speech.engine, {assets::keys, assets::find}}} {
    set_life_of_a_run();
    browser::set_browsers(&browsers);
    runs::set_lock([this] { return base::flag(lock.status(*workspace, profile.desktop), "locked"); });
    accounts.ways = {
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
        accounts.ways.emplace(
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
            program.observing, program.finds_expiry,
            [folder = session.folder(), &program](const std::stop_token& stop) {
                if (program.fetch_newer) program.fetch_newer(folder, stop);
            }};
    }
    start_background_work(*this);
}

}  // namespace app
