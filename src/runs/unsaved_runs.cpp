#include "runs/unsaved_runs.h"

#include "base/files.h"
#include "runs/finish.h"
#include "store/payloads.h"
#include "store/records.h"

namespace runs {

namespace fs = std::filesystem;

namespace {

constexpr std::uintmax_t max_bytes = 1 << 30;

fs::path unsaved_runs_folder(const fs::path& profile) {
    return profile / "unsaved-runs";
}

}  // namespace

void store_unsaved_run(const fs::path& profile, const Json& task) {
    try {
        base::make_private_folder(unsaved_runs_folder(profile));
        base::write_file(unsaved_runs_folder(profile) / base::text(task, "id"), store::seal_payload(task));
    } catch (const std::exception&) {
        // The run then only exists in memory.
    }
}

void delete_unsaved_run(const fs::path& profile, std::string_view task) {
    std::error_code ignored;
    fs::remove(unsaved_runs_folder(profile) / task, ignored);
}

void save_unsaved_runs(store::Profile& profile) {
    std::error_code none;
    for (const auto& file : fs::directory_iterator{unsaved_runs_folder(profile.folder), none}) {
        try {
            const Json task = store::open_payload(base::read_file(file.path(), max_bytes));
            {
                const auto db = profile.workspace.lock();
                const store::Record stored =
                    store::load_record(*db, store::Table::tasks, base::text(task, "id"));
                if (!stored || *stored != task)  // otherwise only the file needs to be deleted
                    save_finished_run(*db, task, !base::text(task, "output").empty());
            }
            fs::remove(file.path());
            profile.events("quarn:task-progress",
                           {{"id", base::member(task, "id")}, {"status", base::member(task, "status")}});
        } catch (const std::exception&) {
            // The file stays for the next start. Continue with the others.
        }
    }
}

}  // namespace runs
