#include "agents/copied_project.h"

#include "store/records.h"
#include "store/task_members.h"
#include "tools/source/note.h"

namespace agents {

void note_copied_project(runs::Finished& run) {
    const std::string_view folder = base::text(run.task, store::task::work_folder);
    const std::string source = folder.empty() ? "" : source::copied_from(folder);
    if (source.empty()) return;
    const auto db = run.profile.workspace.lock();
    const store::Record stored =
        store::load_record(*db, store::Table::projects, base::text(run.task, "projectId"));
    if (!stored || base::is_text(*stored, "sourceFolder", source)) return;
    Json project = *stored;
    project["sourceFolder"] = source;
    store::save_record(*db, store::Table::projects, project);
}

}  // namespace agents
