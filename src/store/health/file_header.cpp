#include "store/health/file_header.h"

#include <cstdint>
#include <cstring>
#include <fstream>
#include <unistd.h>

#include "base/failure.h"
#include "store/health/database_files.h"
#include "store/schema.h"

namespace health {

namespace {

namespace fs = std::filesystem;

constexpr std::string_view signature{"SQLite format 3\0", 16};
constexpr std::uint32_t page_size = 4096;
constexpr std::size_t header_size = 100;

bool has_signature(const fs::path& file) {
    std::string begin(signature.size(), '\0');
    std::ifstream{file, std::ios::binary}.read(begin.data(), static_cast<std::streamsize>(begin.size()));
    return begin == signature;
}

// As SQLite writes it for a workspace (https://www.sqlite.org/fileformat.html).
std::string new_header(std::uintmax_t file_size) {
    std::string header{signature};
    header.resize(header_size);
    const auto put = [&](std::size_t place, std::uint32_t value, int bytes = 4) {
        for (int i = bytes; i-- > 0; value >>= 8)
            header[place + static_cast<std::size_t>(i)] = static_cast<char>(value);
    };
    put(16, page_size, 2);
    put(18, 0x0202, 2);    // has a log beside it
    put(21, 0x402020, 3);  // how full a page may be
    put(24, 1);            // counts changes
    put(28, static_cast<std::uint32_t>(file_size / page_size));
    put(40, 1);  // counts changes of the layout
    put(44, 4);  // format of the layout
    put(56, 1);  // UTF-8
    put(60, store::newest_schema);
    put(92, 1);  // the change for which the number of pages holds
    put(96, SQLITE_VERSION_NUMBER);
    return header;
}

}  // namespace

std::unique_ptr<TemporaryFile> copy_with_new_header(const fs::path& profile) {
    const fs::path file = profile / workspace_file;
    if (has_signature(file)) return nullptr;
    return base::or_say("Cannot create the repaired copy", [&] {
        auto copy = unfinished_copy(profile);
        fs::copy_file(file, copy->path(), fs::copy_options::overwrite_existing);
        const std::string header = new_header(fs::file_size(file));
        if (::pwrite(copy->file(), header.data(), header.size(), 0) != std::ssize(header))
            throw Failure{std::strerror(errno)};
        copy->close();
        return copy;
    });
}

}  // namespace health
