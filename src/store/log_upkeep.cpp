#include "store/log_upkeep.h"

#include "store/disk_room.h"

namespace store {

namespace {

// In pages of 4 KB.
constexpr int worth_folding = 1000;
constexpr int far_ahead = 4000;
constexpr int long_log = 8000;
constexpr std::uintmax_t comfortable = 64 << 20;  // bytes on the disk

}  // namespace

LogUpkeep::LogUpkeep(Connection& writer, base::FairMutex& lock)
    : writer_(writer), lock_(lock), own_(writer.file(), Connection::read_write) {
    own_.keep_log_on_close(true);
    // A connection that has read nothing yet knows of no log, and folds none without saying so.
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

// A log that was folded whole begins anew with the next write, unless somebody still reads from it.
int LogUpkeep::unfolded_pages() const {
    const int pages = pages_;
    const int folded = folded_;
    return pages < folded ? pages : pages - folded;
}

void LogUpkeep::wait_while_long() {
    // Until it is folded, the log takes its room twice.
    const int most = has_room(own_.file(), comfortable) ? far_ahead : worth_folding;
    if (pages_ >= long_log || unfolded_pages() >= most) fold();
}

void LogUpkeep::fold() {
    const std::lock_guard held{folding_};
    if (unfolded_pages() < worth_folding) return;
    fold_once();
    // Whoever writes without pause always leaves a rest, and the log would grow for ever. The rest gets
    // smaller each time, so that at last the lock is needed for a few pages only.
    for (int again = 0; again < 3 && pages_ >= long_log && folded_ != pages_; ++again)
        fold_once();
    if (pages_ < long_log || folded_ == pages_) return;
    const std::lock_guard nobody_writes{lock_};
    fold_once();
}

// Failures, such as a full disk, show in the writer too; the next commit asks again.
void LogUpkeep::fold_once() {
    int pages = 0;
    int folded = 0;
    const int result =
        sqlite3_wal_checkpoint_v2(own_.handle(), "main", SQLITE_CHECKPOINT_PASSIVE, &pages, &folded);
    if (result == SQLITE_OK) folded_ = folded;
}

}  // namespace store
