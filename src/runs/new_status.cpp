#include "runs/new_status.h"

#include "base/ids.h"
#include "base/time.h"
#include "store/records.h"

namespace runs {

void save_new_status(store::Connection& db, const Json& task) {
    store::save_record(db, store::Table::tasks, task);
    store::save_record(db, store::Table::task_events,
                       {{"id", base::new_uuid()},
                        {"taskId", base::member(task, "id")},
                        {"status", base::member(task, "status")},
                        {"at", base::now_seconds()}});
}

}  // namespace runs
