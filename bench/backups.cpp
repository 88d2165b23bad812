// Measures automatic backups of a workspace, first while it is idle, then with ten writes a second. Then
// previews the backup twice, damages the workspace and repairs it.
//
//     make_workspace /tmp/w tasks=20000 && backups /tmp/w

#include <atomic>
#include <fstream>
#include <thread>

#include "measure.h"
#include "store/health/automatic_backups.h"
#include "store/health/backup_preview.h"
#include "store/health/database_files.h"
#include "store/health/repair.h"
#include "store/records.h"

namespace {

namespace fs = std::filesystem;

std::vector<double> write_until(store::Workspace& workspace, const std::atomic<bool>& is_over) {
    std::vector<double> times;
    for (int i = 0; !is_over; ++i) {
        times.push_back(bench::milliseconds([&] {
            store::save_record(*workspace.lock(), store::Table::memory,
                               {{"id", "note-" + std::to_string(i % 50)}, {"text", std::string(500, 'x')}});
        }));
        std::this_thread::sleep_for(std::chrono::milliseconds{100});
    }
    return times;
}

double copy(store::Workspace& workspace) {
    fs::remove_all(health::backups_folder(workspace.file().parent_path()));
    return bench::milliseconds([&] { health::make_due_backup(workspace); });
}

void damage_middle(const fs::path& file) {
    std::fstream opened{file, std::ios::in | std::ios::out | std::ios::binary};
    opened.seekp(static_cast<std::streamoff>(fs::file_size(file) / 2));
    opened << std::string(100'000, '\x5a');
}

}  // namespace

int main(int count, char** arguments) {
    if (count < 2) return std::puts("backups FOLDER"), 2;
    const fs::path folder = arguments[1];
    bench::use_home_in(folder);
    const fs::path file = folder / health::workspace_file;
    {
        store::Workspace workspace{file};
        copy(workspace);
        bench::print("copy while nobody works", copy(workspace));
        std::atomic<bool> is_over = false;
        std::vector<double> writes;
        std::thread writer{[&] { writes = write_until(workspace, is_over); }};
        bench::print("copy with ten writes a second", copy(workspace));
        is_over = true;
        writer.join();
        bench::print("one of these writes", writes);
    }
    health::PreviewCache previews;
    const std::string name = health::list_backups(folder)[0]["filename"];
    bench::print("preview of the backup", bench::milliseconds([&] { previews.preview(folder, name); }));
    bench::print("the same preview, cached", bench::milliseconds([&] { previews.preview(folder, name); }));
    damage_middle(file);
    Json report;
    bench::print("repair of the damaged workspace", bench::milliseconds([&] {
                     report = health::repair_workspace(folder, health::OnUnreadable::skip);
                 }));
    std::printf("%ld MB of memory, %s from the copy, %s missing\n", bench::memory_in_megabytes(),
                report["fromBackup"].dump().c_str(), report["missing"].dump().c_str());
}
