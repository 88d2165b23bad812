#include "restore_points/recovery.h"

#include <fstream>
#include <unistd.h>

#include "base/failure.h"
#include "base/files.h"
#include "base/text.h"
#include "restore_points/file_replacement.h"
#include "restore_points/git.h"

namespace restore_points {

namespace fs = std::filesystem;

namespace {

constexpr std::size_t checksum_bytes = 20;

std::string content_of(const fs::path& file) {
    std::ifstream input{file, std::ios::binary};
    return {std::istreambuf_iterator<char>{input}, {}};
}

// Returns the checksum that begins `from_end` bytes before the end; empty if the file is too short.
std::string checksum_at(const fs::path& file, std::size_t from_end) {
    std::ifstream input{file, std::ios::binary};
    input.seekg(-static_cast<std::streamoff>(from_end), std::ios::end);
    std::string checksum(checksum_bytes, '\0');
    input.read(checksum.data(), checksum_bytes);
    return input ? checksum : "";
}

// Whether the pack is complete. A pack ends with its checksum, which its index repeats before its own.
bool is_intact(const fs::path& pack, const fs::path& index) {
    const std::string checksum = checksum_at(pack, checksum_bytes);
    return !checksum.empty() && checksum == checksum_at(index, 2 * checksum_bytes);
}

bool remove_damaged_packs(const fs::path& store) {
    bool found = false;
    std::error_code ignored;
    for (const fs::path& pack : base::entries_of(store / "objects/pack")) {
        const fs::path index = fs::path{pack}.replace_extension("idx");
        if (pack.extension() != ".pack" || is_intact(pack, index)) continue;
        found = true;
        // Rebuilds the index, in case only that is damaged.
        fs::remove(index, ignored);
        const auto program = git_program(store, {store, {}}, {"index-pack", pack.string()});
        if (platform::run_program(program, {}, {.timeout = std::chrono::hours{1}}).status == 0) continue;
        fs::remove(index, ignored);
        fs::remove(pack, ignored);
    }
    return found;
}

bool remove_damaged_objects(const fs::path& store) {
    bool found = false;
    for (const fs::path& folder : base::entries_of(store / "objects")) {
        if (folder.filename().native().size() != 2) continue;
        for (const fs::path& object : base::entries_of(folder)) {
            std::error_code ignored;
            if (fs::file_size(object, ignored) == 0) found |= fs::remove(object, ignored);
        }
    }
    return found;
}

bool is_history_damaged(const fs::path& store) {
    const std::string head = content_of(store / "HEAD");
    if (!head.starts_with("ref: ")) return true;
    const fs::path branch = store / base::trim(std::string_view{head}.substr(5));
    std::error_code error;
    return fs::exists(branch, error) && content_of(branch).size() < 2 * checksum_bytes;
}

}  // namespace

// Removes the lock files of a killed git. No git is running, since each one holds the store's lock, which the
// caller holds now.
void remove_leftovers(const fs::path& store) {
    std::error_code ignored;
    for (const char* const name : {"HEAD.lock", "config.lock"})
        fs::remove(store / name, ignored);
    for (const auto& entry : fs::directory_iterator(store / "refs/heads", ignored)) {
        if (entry.path().extension() == ".lock") fs::remove(entry.path(), ignored);
    }
    // Partial packs can be as big as the project. Maintenance writes packs too, under its own lock.
    const auto maintenance = platform::FileLock::try_acquire(store / "maintenance.lock");
    if (!maintenance) return;
    for (const auto& entry : fs::directory_iterator(store / "objects/pack", ignored)) {
        if (entry.path().filename().string().starts_with("tmp_")) fs::remove(entry.path(), ignored);
    }
}

void recover_after_crash(const fs::path& profile) {
    for (const fs::path& store : base::entries_of(profile / "checkpoints")) {
        try {
            const auto lock = platform::FileLock::try_acquire(store / "tavrel.lock");
            if (!lock) continue;  // in use; its user does the same
            remove_leftovers(store);
            remove_temporary_files_of_store(store);
        } catch (const Failure&) {
            // Not a store, or one that isn't writable.
        }
    }
}

void repair_on_first_use(const fs::path& store) {
    const std::string start = content_of("/proc/sys/kernel/random/boot_id") + std::to_string(::getpid());
    const fs::path marker = store / "system-start";
    const std::string last = content_of(marker);
    if (last == start) return;
    // Without the marker, the last recovery was interrupted. It may have removed damaged objects that the
    // index and the history still name.
    const bool was_interrupted = last.empty();
    std::error_code error;
    fs::remove(marker, error);
    if (fs::exists(store / "HEAD", error)) {
        const bool lost_packs = remove_damaged_packs(store);
        const bool lost_objects = remove_damaged_objects(store);
        if (was_interrupted || lost_packs || lost_objects || is_history_damaged(store)) {
            // Restore points are found by their ids, so the history that links them can be dropped.
            fs::remove_all(store / "refs/heads", error);
            fs::create_directory(store / "refs/heads", error);
            base::write_file(store / "HEAD", "ref: refs/heads/master\n");
            fs::remove(store / "index", error);
        }
    }
    base::write_file(marker, start);
}

}  // namespace restore_points
