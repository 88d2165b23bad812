// Commands for support reports, feedback and updates.
#include "app/commands/areas.h"
#include "app/services.h"
#include "app/session.h"
#include "base/failure.h"
#include "base/files.h"
#include "base/time.h"
#include "store/health/copies.h"
#include "store/records.h"
#include "store/settings.h"
#include "store/task_states.h"

namespace app {

namespace {

Json preview_report(Services& services, const Json&) {
    const std::string system = support::system_line();
    const std::string report = support::build_report(*services.workspace->lock(), services.profile.folder,
                                                     base::now_seconds(), system);
    return {{"text", report}, {"token", services.report_preview.save(report)}};
}

Json save_report(Services& services, const Json& arguments) {
    const std::string report = services.report_preview.report_for(base::optional_text(arguments, "token"));
    const auto chosen = services.profile.desktop.choose({.kind = platform::FileDialog::save_file,
                                                         .file_name = "tavrel-podpora.txt",
                                                         .filter_name = "Text",
                                                         .extensions = {"txt"}});
    if (chosen.empty()) return {{"path", nullptr}};
    if (!chosen.front().is_absolute()) throw Failure{"Invalid file path"};
    base::or_fail("Cannot write the report", [&] { base::write_file(chosen.front(), report); });
    return {{"path", chosen.front().string()}};
}

Json send_feedback(Services& services, const Arguments& arguments) {
    const Json& input = arguments.json("input");
    const std::string diagnostics =
        base::flag(input, "withReport")
            ? services.report_preview.report_for(base::optional_text(input, "previewToken"))
            : std::string{};
    return services.feedback.send(input, diagnostics);
}

Json pending_feedback(Session& session, const Arguments&) {
    return support::count_queued_reports(session.folder());
}

Json update_check(Services& services, const Arguments&) {
    return services.updates.check();
}

// Throws if anything is running. Runs start under the workspace lock, so update_install() holds it until it
// returns: nothing can start, and nothing is written that the safety copy lacks.
void require_idle(const store::ActiveWork& active, store::Connection& db) {
    constexpr const char* busy_message = "Finish active agents, imports and team runs before updating.";
    if (!active.keys().empty() ||
        !store::find_ids(db, store::Table::tasks, {.statuses = store::abandoned_task_states}).empty() ||
        !store::find_ids(db, store::Table::settings, {.kind = "team-run", .statuses = {"running"}}).empty())
        throw Failure{busy_message};
}

Json update_install(Services& services, const Arguments&) {
    require_idle(services.active, *services.workspace->lock());
    std::optional<store::Workspace::Guard> db;
    services.updates.install(services.profile.folder, [&] {
        db.emplace(*services.workspace);
        require_idle(services.active, **db);
        store::back_up_local_state(**db);
        health::make_safety_copy(services.workspace->file());
    });
    (*db)->keep_log_on_close(true);
    services.profile.desktop.request_restart();
    return nullptr;
}

}  // namespace

std::vector<Command> support_commands() {
    return {
        {"pending_feedback", {}, pending_feedback, true},
        {"send_feedback", {{"input", Kind::json}}, send_feedback},
        {"support_report",
         {{"action", Kind::text}, {"token", Kind::optional_text}},
         Actions{"Unknown action", {{"preview", preview_report}, {"save", save_report}}}},
        {"update_check", {}, update_check},
        {"update_install", {}, update_install},
    };
}

}  // namespace app
