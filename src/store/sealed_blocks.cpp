#include "store/sealed_blocks.h"

#include <cstring>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/failure.h"
#include "platform/seal.h"

namespace store {

namespace {

struct NumberedBlock {
    std::uint64_t number;
    Block block;
};

constexpr std::size_t sealed_size = sizeof(NumberedBlock) + platform::seal_size;

off_t file_offset(std::size_t number) {
    return static_cast<off_t>(number * sealed_size);
}

}  // namespace

SealedBlocks::SealedBlocks(const std::filesystem::path& file)
    : file_(::open(file.c_str(), O_RDWR | O_CLOEXEC | O_NOFOLLOW)) {
    struct stat info {};
    if (!file_ || ::fstat(file_.get(), &info) != 0) return;
    is_new_ = info.st_size == 0;
    count_ = static_cast<std::size_t>(info.st_size) / sealed_size;
}

bool SealedBlocks::read(std::size_t number, Block& block) const {
    std::array<char, sealed_size> sealed;
    if (::pread(file_.get(), sealed.data(), sealed_size, file_offset(number)) != ssize_t{sealed_size})
        return false;
    try {
        const std::string opened = platform::open_sealed({sealed.data(), sealed_size});
        std::uint64_t stored_number = 0;
        std::memcpy(&stored_number, opened.data(), sizeof stored_number);
        std::memcpy(block.data(), opened.data() + sizeof stored_number, block.size());
        return stored_number == number;
    } catch (const Failure&) {
        return false;
    }
}

bool SealedBlocks::write(std::size_t number, const Block& block) {
    try {
        const NumberedBlock numbered{number, block};
        const std::string sealed =
            platform::seal({reinterpret_cast<const char*>(&numbered), sizeof numbered});
        if (::pwrite(file_.get(), sealed.data(), sealed_size, file_offset(number)) != ssize_t{sealed_size})
            return false;
        count_ = std::max(count_, number + 1);
        return true;
    } catch (const Failure&) {
        return false;
    }
}

bool SealedBlocks::are_intact(const std::stop_token& stop) const {
    Block block;
    for (std::size_t number = 0; number < count_; ++number) {
        if (stop.stop_requested() || !read(number, block)) return false;
    }
    return count_ > 0;
}

}  // namespace store
