#include "store/disk_space.h"

#include "base/failure.h"
#include "store/chats/search.h"
#include "store/imports/steps.h"

namespace store {

namespace {

constexpr std::int64_t min_free_bytes = 8 << 20;

std::int64_t read_pragma(Connection& db, const char* pragma) {
    Rows rows = db.query(std::string{"PRAGMA main."} + pragma);
    return rows.next() ? rows.integer(0) : 0;
}

bool can_shrink(Connection& db) {
    constexpr int incremental = 2;
    return read_pragma(db, "auto_vacuum") == incremental;
}

// Rewrites a workspace that was created without incremental vacuum and could not shrink otherwise. Everybody
// has to wait, so very large files are skipped.
void rebuild_file(Connection& db) {
    constexpr std::int64_t max_bytes = 512 << 20;
    constexpr std::int64_t min_reclaimed_bytes = 30 << 20;
    const std::int64_t free = read_pragma(db, "freelist_count") * read_pragma(db, "page_size");
    const std::int64_t size = read_pragma(db, "page_count") * read_pragma(db, "page_size") - free;
    if (free < min_reclaimed_bytes || size > max_bytes ||
        !has_disk_space(db.file(), 2 * static_cast<std::uintmax_t>(size)))
        return;
    db.run_script("PRAGMA auto_vacuum=INCREMENTAL; VACUUM");
    // VACUUM can change rowids, on which the caches and the word index depend.
    db.clear_caches();
    index_all_later(db);
}

// Returns false when nothing is left to do.
bool release_some_pages(Workspace& workspace) {
    constexpr std::string_view some = "PRAGMA main.incremental_vacuum(16)";
    ImportStep step{workspace};
    std::int64_t free_pages = 0;
    while ((free_pages = read_pragma(*step, "freelist_count")) > 0 && !step.is_time_up())
        (*step).run(some);
    step.commit();
    return free_pages > 0;
}

void release_free_pages(Workspace& workspace, const std::stop_token& stop) {
    {
        const auto db = workspace.lock();
        if (read_pragma(*db, "freelist_count") * read_pragma(*db, "page_size") <= min_free_bytes) return;
        if (!can_shrink(*db)) return rebuild_file(*db);
    }
    while (!stop.stop_requested() && release_some_pages(workspace)) {
    }
}

}  // namespace

bool has_disk_space(const std::filesystem::path& path, std::uintmax_t bytes) {
    constexpr std::uintmax_t reserved_bytes = 16 << 20;
    std::error_code unknown;
    const std::filesystem::space_info disk = std::filesystem::space(path, unknown);
    return unknown || disk.available >= bytes + reserved_bytes;
}

bool is_database_error(const std::exception& failure) {
    const auto* const known = dynamic_cast<const Failure*>(&failure);
    return known && known->kind == database_error_kind;
}

void shrink_workspace(Workspace& workspace, const std::stop_token& stop) {
    // A running import reuses the free pages.
    const std::unique_lock import_lock{workspace.import_mutex(), std::try_to_lock};
    if (!import_lock) return;
    clear_abandoned_imports(workspace, stop);
    release_free_pages(workspace, stop);
}

void vacuum(Connection& db) {
    if (can_shrink(db)) {
        db.run("PRAGMA main.incremental_vacuum");
    } else {
        db.run("VACUUM");
    }
}

}  // namespace store
