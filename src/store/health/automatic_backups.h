#pragma once

#include <mutex>

#include "base/background.h"
#include "base/guarded.h"
#include "store/workspace.h"

namespace health {

// Settings for automatic backups, stored in the settings row "automatic-backups". These are the defaults.
struct BackupPolicy {
    bool enabled = true;
    std::uint64_t interval_hours = 12;
    std::uint64_t keep = 6;
};
BackupPolicy read_backup_policy(const Json& stored);  // null: no such row
Json serialize_backup_policy(const BackupPolicy& policy);

// Makes a backup if the newest one is old enough: snapshot, archive, verification, removal of the oldest.
// Returns {status: "disabled"} or {status: "ok", lastAt, nextAt}, with `bytes` if a backup was made.
Json make_due_backup(store::Workspace& workspace, const std::stop_token& stop = {});

// Calls make_due_backup() every minute while it exists, less often after failures.
class AutomaticBackups {
  public:
    explicit AutomaticBackups(store::Workspace& workspace);
    Json status();

  private:
    std::chrono::seconds run_if_due(const std::stop_token& stop);

    store::Workspace& workspace_;
    std::mutex mutex_;
    Json status_ GUARDED_BY(mutex_) = {{"status", "waiting"}};
    unsigned failures_ = 0;
    base::Background background_;
};

}  // namespace health
