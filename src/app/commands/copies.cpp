// Commands for the workspace as a whole: repair, copies for another computer, export of a conversation, and
// the app lock.
#include <tavrel_version.h>

#include "app/about.h"
#include "app/commands/areas.h"
#include "app/services.h"
#include "app/session.h"
#include "base/failure.h"
#include "base/files.h"
#include "platform/seal.h"
#include "store/chats/export.h"
#include "store/health/portable_copy.h"
#include "store/health/recovery.h"
#include "store/health/repair.h"
#include "store/settings.h"
#include "store/unreadable_records.h"

namespace app {

namespace {

using store::Connection;

// For another computer

Json export_portable(Services& services, const Json& payload) {
    store::back_up_local_state(*services.workspace->lock());
    return {
        {"path", health::export_copy(services.workspace->file(), std::string{base::text(payload, "password")},
                                     base::text(payload, "path"), platform::version)
                     .string()}};
}

// Works even if the workspace can't be opened: after the key is lost, there is no other way to recover it.
Json import_portable(Session& session, const Json& payload) {
    return {{"backup", health::import_copy(session.folder(), std::string{base::text(payload, "password")},
                                           base::text(payload, "path"))}};
}

// Repair of a workspace that can't be opened

Json health_status(Session& session, const Json&) {
    const auto checked = session.checked_at();
    return checked ? Json{{"status", "ok"}, {"at", *checked}} : Json{{"status", "checking"}};
}

Json repair(Session& session, const Json& payload) {
    const auto unreadable =
        base::flag(payload, "salvage") ? health::OnUnreadable::skip : health::OnUnreadable::fail;
    return health::repair_workspace(
        session.folder(), unreadable,
        session.services() ? health::DatabaseUse::open : health::DatabaseUse::closed);
}

Json restore_latest(Session& session, const Json& arguments) {
    if (session.services()) throw Failure{"Use the backup preview while the workspace is running"};
    return health::prepare_latest_backup(session.folder(), base::text(arguments, "filename"));
}

Json examine(Session& session, const Json&) {
    if (session.services()) return {{"cause", "none"}, {"repair", false}, {"copies", 0}};
    Json findings = health::examine_workspace(session.folder());
    if (findings["cause"] == "key") findings["keyFile"] = platform::key_file().string();
    return findings;
}

Json restart(Session& session, const Json&) {
    // Keep the write-ahead log. Merging it on close would change the database file, and a replacement
    // prepared for it would no longer fit.
    if (Services* const services = session.services()) services->workspace->lock()->keep_log_on_close(true);
    session.desktop.restart();
    return nullptr;
}

// One conversation as a file

Json export_conversation(Services& services, const Arguments& arguments) {
    const Json document = [&] {
        store::ReadConnection reader{*services.workspace};
        return store::export_conversation(*reader, arguments.text("id"));
    }();
    const auto chosen = services.profile.desktop.choose({.kind = platform::FileDialog::save_file,
                                                         .file_name = "tavrel-conversation.json",
                                                         .filter_name = "Tavrel conversation",
                                                         .extensions = {"json"}});
    if (chosen.empty()) return nullptr;
    if (!chosen.front().is_absolute()) throw Failure{"Invalid export path"};
    constexpr int indentation = 2;
    base::or_fail("Cannot write export", [&] {
        base::write_file(chosen.front(),
                         document.dump(indentation, ' ', false, Json::error_handler_t::replace));
    });
    return chosen.front().string();
}

// The lock

Json lock_status(Services& services, const Json&) {
    return services.app_lock.status(*services.workspace, services.profile.desktop);
}

Json lock(Services& services, const Json&) {
    return services.app_lock.lock(*services.workspace, services.profile.desktop);
}

Json unlock(Services& services, const Json&) {
    return services.app_lock.unlock(*services.workspace, services.profile.desktop);
}

Json set_lock(Services& services, const Json& payload) {
    return services.app_lock.set(*services.workspace, services.profile.desktop, payload);
}

}  // namespace

std::vector<Command> copy_commands() {
    return {
        {"app_lock", action_and_payload,
         Actions{"Unknown action",
                 {{"status", lock_status}, {"lock", lock}, {"unlock", unlock}, {"set", set_lock}}}},
        {"db_health",
         {{"action", Kind::text}, {"salvage", Kind::optional_boolean}, {"filename", Kind::optional_text}},
         Actions{"Unknown database action",
                 {{"status", health_status},
                  {"examine", examine},
                  {"repair", repair},
                  {"restoreLatest", restore_latest},
                  {"restart", restart}}}},
        {"export_conversation", {{"id", Kind::text}}, export_conversation},
        {"portable_backup", action_and_payload,
         Actions{"Unknown action", {{"export", export_portable}, {"import", import_portable}}}},
    };
}

}  // namespace app
