#include "store/disk_room.h"

#include "base/failure.h"
#include "store/chats/search.h"
#include "store/imports/steps.h"

namespace store {

namespace {

constexpr std::int64_t worth_it = 8 << 20;  // bytes

std::int64_t number_of(Connection& db, const char* pragma) {
    Rows rows = db.query(std::string{"PRAGMA main."} + pragma);
    return rows.next() ? rows.integer(0) : 0;
}

bool can_shrink(Connection& db) {
    constexpr int incremental = 2;
    return number_of(db, "auto_vacuum") == incremental;
}

// Rewrites a workspace that was created without incremental vacuum and could not shrink otherwise. Everybody
// has to wait, so very large files are skipped.
void write_anew(Connection& db) {
    constexpr std::int64_t most = 512 << 20;
    constexpr std::int64_t worth_waiting = 30 << 20;
    const std::int64_t free = number_of(db, "freelist_count") * number_of(db, "page_size");
    const std::int64_t size = number_of(db, "page_count") * number_of(db, "page_size") - free;
    if (free < worth_waiting || size > most || !has_room(db.file(), 2 * static_cast<std::uintmax_t>(size)))
        return;
    db.script("PRAGMA auto_vacuum=INCREMENTAL; VACUUM");
    // VACUUM can change rowids, on which the caches and the word index depend.
    db.forget_derived();
    index_all_later(db);
}

// Returns false when nothing is left to do.
bool give_back_some(Workspace& workspace) {
    constexpr std::string_view some = "PRAGMA main.incremental_vacuum(16)";
    ImportStep step{workspace};
    std::int64_t left = 0;
    while ((left = number_of(*step, "freelist_count")) > 0 && !step.is_long())
        (*step).run(some);
    step.commit();
    return left > 0;
}

void give_back_free_pages(Workspace& workspace, const std::stop_token& stop) {
    {
        const auto db = workspace.lock();
        if (number_of(*db, "freelist_count") * number_of(*db, "page_size") <= worth_it) return;
        if (!can_shrink(*db)) return write_anew(*db);
    }
    while (!stop.stop_requested() && give_back_some(workspace)) {
    }
}

}  // namespace

bool has_room(const std::filesystem::path& place, std::uintmax_t bytes) {
    constexpr std::uintmax_t left_to_others = 16 << 20;
    std::error_code unknown;
    const std::filesystem::space_info disk = std::filesystem::space(place, unknown);
    return unknown || disk.available >= bytes + left_to_others;
}

bool has_database_refused(const std::exception& failure) {
    const auto* const known = dynamic_cast<const Failure*>(&failure);
    return known && known->kind == database_refused;
}

void give_back_room(Workspace& workspace, const std::stop_token& stop) {
    // A running import reuses the free pages.
    const std::unique_lock alone{workspace.importing(), std::try_to_lock};
    if (!alone) return;
    clear_abandoned_imports(workspace, stop);
    give_back_free_pages(workspace, stop);
}

void drop_free_pages(Connection& db) {
    if (can_shrink(db)) {
        db.run("PRAGMA main.incremental_vacuum");
    } else {
        db.run("VACUUM");
    }
}

}  // namespace store
