#include "store/health/first_page.h"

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
using store::Connection;

constexpr std::size_t page_size = 4096;
constexpr std::size_t header_size = 100;

// Whether the file uses incremental vacuum. Then its second page begins with the type of the third one, the
// root of a table. In other files, the second page is a table itself.
bool can_shrink(const fs::path& file) {
    constexpr char holds_table = 1;
    std::ifstream bytes{file, std::ios::binary};
    return bytes.seekg(page_size) && bytes.get() == holds_table;
}

// Creates the first page of a new workspace. Tables are always created in the same order and therefore begin
// at the same pages. The header is described at https://www.sqlite.org/fileformat.html.
std::string new_first_page(const fs::path& profile, const fs::path& file) {
    const auto new_database = unfinished_copy(profile);
    {
        Connection db{new_database->path(), Connection::read_write};
        if (can_shrink(file)) store::enable_incremental_vacuum(db);
        store::complete_schema(db);
    }
    std::string page(page_size, '\0');
    if (::pread(new_database->file(), page.data(), page.size(), 0) != std::ssize(page))
        throw Failure{std::strerror(errno)};
    page[18] = page[19] = 2;  // write-ahead log mode
    auto pages = static_cast<std::uint32_t>(fs::file_size(file) / page_size);
    for (std::size_t offset = 32; offset-- > 28; pages >>= 8)
        page[offset] = static_cast<char>(pages);
    return page;
}

void write_beginning(const TemporaryFile& copy, std::string_view bytes) {
    if (::pwrite(copy.file(), bytes.data(), bytes.size(), 0) != std::ssize(bytes))
        throw Failure{std::strerror(errno)};
}

// Adds the write-ahead log to the copy. The latest changes may exist only there.
void add_log(const fs::path& file, const fs::path& copy) {
    std::error_code error;
    if (fs::file_size(with_suffix(file, "-wal"), error) == 0 || error) return;
    fs::copy_file(with_suffix(file, "-wal"), with_suffix(copy, "-wal"));
    try {
        Connection db{copy, Connection::read_write};
        checkpoint_log(db);
    } catch (const Failure&) {
        // Continues without the changes in the log.
    }
    for (const char* const suffix : {"-wal", "-shm"})
        fs::remove(with_suffix(copy, suffix), error);
}

}  // namespace

std::unique_ptr<TemporaryFile> copy_with_new_first_page(const fs::path& profile, FirstPage part) {
    const fs::path file = profile / workspace_file;
    require_disk_space(writable_backups_folder(backups_folder(profile)), fs::file_size(file));
    return base::or_fail("Cannot create the repaired copy", [&] {
        auto copy = unfinished_copy(profile);
        fs::copy_file(file, copy->path(), fs::copy_options::overwrite_existing);
        const std::string page = new_first_page(profile, file);
        write_beginning(*copy, part == FirstPage::header ? page.substr(0, header_size) : page);
        copy->close();
        add_log(file, copy->path());
        return copy;
    });
}

}  // namespace health
