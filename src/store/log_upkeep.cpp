#include "store/log_upkeep.h"

#include "store/disk_room.h"

namespace store {

namespace {

// In pages of 4 KB.
constexpr int worth_folding = 1000;
constexpr int far_ahead = 4000;
constexpr int long_log = 8000;
constexpr std::uintmax_t comfortable = 64 << 20;  // free disk space in bytes

}  // namespace

LogUpkeep::LogUpkeep(Connection& writer, base::FairMutex& lock)
    : writer_(writer), lock_(lock), own_(writer.file(), Connection::read_write) {
    own_.keep_log_on_close(true);
    // A connection that has never read doesn't know about the log and silently skips the checkpoint.
    own_.run("SELECT count(*) FROM sqlite_schema");
    fold_soon_ = background_.when_asked([this](const std::stop_token&) { fold(); });
    sqlite3_wal_hook(
        writer.handle(),
        [](void* self, sqlite3*, const char*, int pages) {
            static_cast<LogUpkeep*>(self)->note_commit(pages);
            return SQLITE_OK;
        },
        this);
}

LogUpkeep::~LogUpkeep() {
    sqlite3_wal_hook(writer_.handle(), nullptr, nullptr);
}

void LogUpkeep::note_commit(int pages) {
    pages_ = pages;
    if (unfolded_pages() >= worth_folding) fold_soon_();
}

// After a complete checkpoint, the next write restarts the log, unless a connection still reads from it.
int LogUpkeep::unfolded_pages() const {
    const int pages = pages_;
    const int folded = folded_;
    return pages < folded ? pages : pages - folded;
}

void LogUpkeep::wait_while_long() {
    // Until a checkpoint, data takes up disk space in both the log and the file.
    const int most = has_room(own_.file(), comfortable) ? far_ahead : worth_folding;
    if (pages_ >= long_log || unfolded_pages() >= most) fold();
}

void LogUpkeep::fold() {
    const std::lock_guard held{folding_};
    if (unfolded_pages() < worth_folding) return;
    fold_once();
    // With continuous writes, a checkpoint never copies everything, and the log would grow forever. Each pass
    // leaves fewer pages, so that the last one needs the lock only briefly.
    for (int again = 0; again < 3 && pages_ >= long_log && folded_ != pages_; ++again)
        fold_once();
    if (pages_ < long_log || folded_ == pages_) return;
    const std::lock_guard nobody_writes{lock_};
    fold_once();
}

// Runs one checkpoint. Ignores failures such as a full disk: they affect the writer, too, and the next commit
// tries again.
void LogUpkeep::fold_once() {
    int pages = 0;
    int folded = 0;
    const int result =
        sqlite3_wal_checkpoint_v2(own_.handle(), "main", SQLITE_CHECKPOINT_PASSIVE, &pages, &folded);
    if (result == SQLITE_OK) folded_ = folded;
}

}  // namespace store
