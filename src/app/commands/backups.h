#pragma once

#include "app/command.h"

// Actions for backups of the workspace.
namespace app {

Json make_backup(Services& services, const Json& payload);
Json list_backups(Services& services, const Json& payload);
Json backup_policy(Services& services, const Json& payload);
Json save_backup_policy(store::Connection& db, const Json& payload);
Json preview_backup(Services& services, const Json& payload);
Json repair_backup(Services& services, const Json& payload);
Json restore_backup(Session& session, const Json& payload);

}  // namespace app
