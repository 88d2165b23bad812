#include "app/commands/backups.h"

#include "app/services.h"
#include "app/session.h"
#include "base/failure.h"
#include "store/health/copies.h"
#include "store/health/repair.h"
#include "store/health/restore.h"
#include "store/records.h"
#include "store/settings.h"

namespace app {

namespace {

using store::Connection;
using store::Table;

Services& open_services(Session& session) {
    if (Services* const services = session.services()) return *services;
    throw Failure{"Workspace unavailable"};
}

std::string file_in(const Json& payload) {
    return required_text(payload, "filename", "Choose a backup");
}

}  // namespace

Json make_backup(Services& services, const Json&) {
    store::back_up_local_state(*services.workspace->lock());
    return {{"path", health::make_manual_copy(services.workspace->file()).string()}};
}

Json list_backups(Services& services, const Json&) {
    return health::list_backups(services.profile.folder);
}

Json backup_policy(Services& services, const Json&) {
    const store::Record stored =
        store::load_record(*services.workspace->lock(), Table::settings, "automatic-backups");
    return {
        {"policy", health::serialize_backup_policy(health::read_backup_policy(stored ? *stored : Json()))},
        {"status", services.backups.status()}};
}

Json save_backup_policy(Connection& db, const Json& payload) {
    if (payload.is_null()) throw Failure{"Invalid backup settings"};
    const Json policy = health::serialize_backup_policy(health::read_backup_policy(payload));
    Json row = policy;
    row["id"] = "automatic-backups";
    store::save_record(db, Table::settings, row);
    return policy;
}

Json preview_backup(Services& services, const Json& payload) {
    return services.backup_previews.preview(services.profile.folder, file_in(payload));
}

Json repair_backup(Services& services, const Json& payload) {
    return health::repair_backup(services.profile.folder, file_in(payload));
}

Json restore_backup(Session& session, const Json& payload) {
    Services& services = open_services(session);
    Json restored;
    {
        const auto db = services.workspace->lock();
        // Runs start under the same lock, so none can start now.
        const auto exclusive = services.active.begin_exclusive("restore");
        if (!exclusive) throw Failure{"Finish or cancel active tasks and imports before restoring"};
        if (!base::flag(payload, "confirmed"))
            throw Failure{"Confirm replacement after previewing the backup"};
        const std::string file = file_in(payload);
        restored = health::restore_backup(*db, session.local_state(), services.backup_previews, file,
                                          required_text(payload, "token", "Preview the backup first"));
    }
    services.phone.stop_phone_access_server();  // phone access is off in the restored workspace
    return restored;
}

}  // namespace app
