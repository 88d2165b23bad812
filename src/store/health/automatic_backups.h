#pragma once

#include <mutex>

#include "base/background.h"
#include "base/guarded.h"
#include "store/workspace.h"

namespace health {

// Whether copies are made by themselves, how often, and how many are kept. The settings row
// "automatic-backups" holds it; without one these are the values.
struct BackupPolicy {
    bool enabled = true;
    std::uint64_t interval_hours = 12;
    std::uint64_t keep = 6;
};
BackupPolicy read_backup_policy(const Json& stored);  // null: there is no row
Json write_backup_policy(const BackupPolicy& policy);

// One look at the newest copy, and a new one when it is due: snapshot, archive, check, and the oldest go.
// Gives {status: "disabled"} or {status: "ok", lastAt, nextAt} with `bytes` of a copy that was made.
Json make_due_backup(store::Workspace& workspace, const std::stop_token& stop = {});

// Does so every minute while it lives, and less often after failures.
class AutomaticBackups {
  public:
    explicit AutomaticBackups(store::Workspace& workspace);
    Json status();

  private:
    std::chrono::seconds look(const std::stop_token& stop);

    store::Workspace& workspace_;
    std::mutex mutex_;
    Json status_ GUARDED_BY(mutex_) = {{"status", "waiting"}};
    unsigned failures_ = 0;
    base::Background background_;
};

}  // namespace health
