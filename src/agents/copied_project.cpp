#include "agents/copied_project.h"

#include "store/records.h"
#include "store/task_members.h"
#include "tools/source/source_marker.h"

namespace agents {

void record_copied_project(runs::FinishedRun& run) {
    const std::string_view folder = base::text(run.task, store::task::work_folder);
    const std::string source = folder.empty() ? "" : source::copied_from(folder);
    if (source.empty()) return;
    const auto db = run.profile.workspace.lock();
    const store::Record stored =
        store::load_record(*db, store::Table::projects, base::text(run.task, "projectId"));
    if (!stored || base::text_equals(*stored, "sourceFolder", source)) return;
    Json project = *stored;
    project["sourceFolder"] = source;
    store::save_record(*db, store::Table::projects, project);
}

}  // namespace agents
