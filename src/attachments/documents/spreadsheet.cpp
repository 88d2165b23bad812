#include "attachments/documents/spreadsheet.h"

#include <fcntl.h>

namespace attachments {

namespace {

template <void (*read)(const Archive&, WorkbookText&)>
void read_archive(const std::filesystem::path& path, WorkbookText& text) {
    base::Descriptor file{::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK)};
    if (!file) throw Failure{"Unreadable spreadsheet"};
    read(Archive{std::move(file)}, text);
}

struct Format {
    void (*read)(const std::filesystem::path& path, WorkbookText& text);
    std::string_view extensions[3];
};

// In the order in which they are tried.
constexpr Format formats[] = {
    {read_xls, {".xls", ".xla"}},
    {read_archive<read_xlsx>, {".xlsx", ".xlsm", ".xlam"}},
    {read_archive<read_xlsb>, {".xlsb"}},
    {read_archive<read_ods>, {".ods"}},
};

std::string read_as(const Format& format, const std::filesystem::path& path, std::size_t max_bytes) {
    WorkbookText text{max_bytes};
    format.read(path, text);
    return text.finish();
}

}  // namespace

std::string spreadsheet_text(const std::filesystem::path& path, std::size_t max_bytes) {
    const std::string extension = path.extension();
    for (const Format& format : formats) {
        if (!extension.empty() && std::ranges::count(format.extensions, extension) > 0)
            return read_as(format, path, max_bytes);
    }
    for (const Format& format : formats) {
        try {
            return read_as(format, path, max_bytes);
        } catch (const Failure&) {  // another format
        }
    }
    throw Failure{"Unknown format"};
}

}  // namespace attachments
