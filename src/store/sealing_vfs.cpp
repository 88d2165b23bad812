#include "store/sealing_vfs.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <optional>
#include <sqlite3.h>
#include <unordered_map>

#include "platform/seal.h"
#include "store/sealed_blocks.h"

namespace store {

namespace {

constexpr std::size_t block_size = std::tuple_size_v<Block>;

// A file of whole blocks, each encrypted anew whenever it is written. If there is a saved file, it provides
// the initial contents. A new saved file receives all writes.
class Blocks {
  public:
    Blocks(sqlite3_file* file, std::optional<SealedBlocks> saved)
        : file_(file), saved_(std::move(saved)), size_(saved_ ? saved_->count() * block_size : 0) {}

    int read(char* bytes, std::size_t count, std::size_t offset) {
        const std::size_t end = std::min(offset + count, size_);
        std::size_t done = 0;
        while (offset + done < end) {
            const std::size_t position = offset + done;
            const std::size_t part = std::min(block_size - position % block_size, end - position);
            Block block;
            if (const int problem = load(position / block_size, block)) return problem;
            std::memcpy(bytes + done, block.data() + position % block_size, part);
            done += part;
        }
        if (done == count) return SQLITE_OK;
        std::memset(bytes + done, 0, count - done);
        return SQLITE_IOERR_SHORT_READ;
    }

    int write(const char* bytes, std::size_t count, std::size_t offset) {
        for (std::size_t done = 0; done < count;) {
            const std::size_t position = offset + done;
            const std::size_t part = std::min(block_size - position % block_size, count - done);
            Block block;
            if (part < block_size) {
                if (const int problem = load(position / block_size, block)) return problem;
            }
            std::memcpy(block.data() + position % block_size, bytes + done, part);
            if (const int problem = save(position / block_size, block)) return problem;
            done += part;
        }
        size_ = std::max(size_, offset + count);
        return SQLITE_OK;
    }

    void truncate(std::size_t size) {
        size_ = std::min(size_, size);
        const std::size_t blocks = (size_ + block_size - 1) / block_size;
        if (blocks < times_written_.size()) times_written_.resize(blocks);
        std::erase_if(unsaved_, [&](const auto& entry) { return entry.first >= blocks; });
    }

    std::size_t size() const { return size_; }
    sqlite3_file* file() const { return file_; }

  private:
    int load(std::size_t number, Block& block) {
        if (number >= times_written_.size() || times_written_[number] == 0) {
            if (saved_ && number < saved_->count())
                return saved_->read(number, block) ? SQLITE_OK : SQLITE_IOERR_READ;
            block.fill(0);
            return SQLITE_OK;
        }
        const auto unsaved = unsaved_.find(number);
        if (unsaved != unsaved_.end()) {
            block = unsaved->second;
            return SQLITE_OK;
        }
        const auto position = static_cast<sqlite3_int64>(number * block_size);
        const int read = file_->pMethods->xRead(file_, block.data(), block_size, position);
        if (read != SQLITE_OK) return SQLITE_IOERR_READ;
        cipher_.apply(block, number, times_written_[number]);
        return SQLITE_OK;
    }

    // If the disk is full, the block stays in memory, so that the user can still save.
    int save(std::size_t number, Block& block) {
        if (saved_ && saved_->is_new()) return saved_->write(number, block) ? SQLITE_OK : SQLITE_FULL;
        if (number >= times_written_.size()) times_written_.resize(number + 1);
        ++times_written_[number];
        Block encrypted = block;
        cipher_.apply(encrypted, number, times_written_[number]);
        const auto position = static_cast<sqlite3_int64>(number * block_size);
        if (file_->pMethods->xWrite(file_, encrypted.data(), block_size, position) == SQLITE_OK) {
            unsaved_.erase(number);
        } else {
            unsaved_[number] = block;
        }
        return SQLITE_OK;
    }

    sqlite3_file* file_;
    std::optional<SealedBlocks> saved_;
    platform::EphemeralCipher cipher_;
    std::vector<std::uint32_t> times_written_;  // by block
    std::unordered_map<std::size_t, Block> unsaved_;
    std::size_t size_;
};

// SQLite allocates it together with the underlying file, which follows it in memory.
struct SealedFile : sqlite3_file {
    Blocks* blocks;
};
constexpr std::size_t underlying_file_offset = (sizeof(SealedFile) + 15) / 16 * 16;

Blocks& blocks_of(sqlite3_file* file) {
    return *static_cast<SealedFile*>(file)->blocks;
}

template <class Use>
int catch_out_of_memory(Use&& use) {
    try {
        return use();
    } catch (const std::bad_alloc&) {
        return SQLITE_IOERR_NOMEM;
    }
}

constexpr sqlite3_io_methods methods = {
    .iVersion = 1,
    .xClose =
        [](sqlite3_file* file) {
            sqlite3_file* const underlying = blocks_of(file).file();
            delete &blocks_of(file);
            return underlying->pMethods->xClose(underlying);
        },
    .xRead =
        [](sqlite3_file* file, void* bytes, int count, sqlite3_int64 offset) {
            return blocks_of(file).read(static_cast<char*>(bytes), static_cast<std::size_t>(count),
                                        static_cast<std::size_t>(offset));
        },
    .xWrite =
        [](sqlite3_file* file, const void* bytes, int count, sqlite3_int64 offset) {
            return catch_out_of_memory([&] {
                return blocks_of(file).write(static_cast<const char*>(bytes), static_cast<std::size_t>(count),
                                             static_cast<std::size_t>(offset));
            });
        },
    .xTruncate =
        [](sqlite3_file* file, sqlite3_int64 size) {
            blocks_of(file).truncate(static_cast<std::size_t>(size));
            return SQLITE_OK;
        },
    .xSync = [](sqlite3_file*, int) { return SQLITE_OK; },  // the file doesn't outlive the process
    .xFileSize =
        [](sqlite3_file* file, sqlite3_int64* size) {
            *size = static_cast<sqlite3_int64>(blocks_of(file).size());
            return SQLITE_OK;
        },
    .xLock = [](sqlite3_file*, int) { return SQLITE_OK; },
    .xUnlock = [](sqlite3_file*, int) { return SQLITE_OK; },
    .xCheckReservedLock =
        [](sqlite3_file*, int* is_reserved) {
            *is_reserved = 0;
            return SQLITE_OK;
        },
    .xFileControl = [](sqlite3_file*, int, void*) { return SQLITE_NOTFOUND; },
    .xSectorSize = [](sqlite3_file*) { return static_cast<int>(block_size); },
    .xDeviceCharacteristics = [](sqlite3_file*) { return 0; },
};

sqlite3_vfs* default_vfs() {
    static sqlite3_vfs* const found = sqlite3_vfs_find(nullptr);
    return found;
}

int open_file(sqlite3_vfs*, const char* name, sqlite3_file* file, int flags, int* opened) {
    constexpr int without_name = SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE | SQLITE_OPEN_EXCLUSIVE |
                                 SQLITE_OPEN_DELETEONCLOSE | SQLITE_OPEN_TEMP_DB;
    sqlite3_vfs* const vfs = default_vfs();
    const bool is_saved = name && std::string_view{name}.ends_with(sealed_extension);
    if (name && !is_saved) return vfs->xOpen(vfs, name, file, flags, opened);
    file->pMethods = nullptr;
    auto* const underlying =
        reinterpret_cast<sqlite3_file*>(reinterpret_cast<char*>(file) + underlying_file_offset);
    if (const int problem = vfs->xOpen(vfs, nullptr, underlying, is_saved ? without_name : flags, opened))
        return problem;
    return catch_out_of_memory([&] {
        std::optional<SealedBlocks> saved;
        if (is_saved) saved.emplace(name);
        static_cast<SealedFile*>(file)->blocks = new Blocks{underlying, std::move(saved)};
        file->pMethods = &methods;
        return SQLITE_OK;
    });
}

}  // namespace

const char* sealing_vfs() {
    static sqlite3_vfs vfs = [] {
        sqlite3_vfs copy = *default_vfs();
        copy.zName = "tavrel";
        copy.pNext = nullptr;
        copy.szOsFile += static_cast<int>(underlying_file_offset);
        copy.xOpen = open_file;
        return copy;
    }();
    [[maybe_unused]] static const int registered = sqlite3_vfs_register(&vfs, 0);
    return vfs.zName;
}

}  // namespace store
