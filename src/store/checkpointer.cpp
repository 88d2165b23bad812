#include "store/checkpointer.h"

#include "store/disk_space.h"

namespace store {

namespace {

// In pages of 4 KB.
constexpr int min_checkpoint_pages = 1000;
constexpr int max_pending_pages = 4000;
constexpr int long_log = 8000;
constexpr std::uintmax_t ample_disk_space = 64 << 20;  // free disk space in bytes

}  // namespace

Checkpointer::Checkpointer(Connection& writer, base::FairMutex& lock)
    : writer_(writer), lock_(lock), own_(writer.file(), Connection::read_write) {
    own_.keep_log_on_close(true);
    // A connection that has never read doesn't know about the log and silently skips the checkpoint.
    own_.run("SELECT count(*) FROM sqlite_schema");
    checkpoint_soon_ = background_.on_demand([this](const std::stop_token&) { checkpoint(); });
    sqlite3_wal_hook(
        writer.handle(),
        [](void* self, sqlite3*, const char*, int pages) {
            static_cast<Checkpointer*>(self)->on_commit(pages);
            return SQLITE_OK;
        },
        this);
}

Checkpointer::~Checkpointer() {
    sqlite3_wal_hook(writer_.handle(), nullptr, nullptr);
}

void Checkpointer::on_commit(int pages) {
    pages_ = pages;
    if (pages_to_checkpoint() >= min_checkpoint_pages) checkpoint_soon_();
}

// After a complete checkpoint, the next write restarts the log, unless a connection still reads from it.
int Checkpointer::pages_to_checkpoint() const {
    const int pages = pages_;
    const int checkpointed = checkpointed_;
    return pages < checkpointed ? pages : pages - checkpointed;
}

void Checkpointer::wait_for_checkpoint() {
    // Until a checkpoint, data takes up disk space in both the log and the file.
    const int limit =
        has_disk_space(own_.file(), ample_disk_space) ? max_pending_pages : min_checkpoint_pages;
    if (pages_ >= long_log || pages_to_checkpoint() >= limit) checkpoint();
}

void Checkpointer::checkpoint() {
    const std::lock_guard lock{checkpoint_mutex_};
    if (pages_to_checkpoint() < min_checkpoint_pages) return;
    checkpoint_once();
    // With continuous writes, a checkpoint never copies everything, and the log would grow forever. Each pass
    // leaves fewer pages, so that the last one needs the lock only briefly.
    for (int again = 0; again < 3 && pages_ >= long_log && checkpointed_ != pages_; ++again)
        checkpoint_once();
    if (pages_ < long_log || checkpointed_ == pages_) return;
    const std::lock_guard writer_lock{lock_};
    checkpoint_once();
}

// Runs one checkpoint. Ignores failures such as a full disk: they affect the writer, too, and the next commit
// tries again.
void Checkpointer::checkpoint_once() {
    int pages = 0;
    int checkpointed = 0;
    const int result =
        sqlite3_wal_checkpoint_v2(own_.handle(), "main", SQLITE_CHECKPOINT_PASSIVE, &pages, &checkpointed);
    if (result == SQLITE_OK) checkpointed_ = checkpointed;
}

}  // namespace store
