#include "chat/attachments/documents/spreadsheet.h"

#include <fcntl.h>

#include "base/failure.h"

namespace attachments {

namespace {

template <std::string (*read)(const Archive&)>
std::string read_archive(const std::filesystem::path& path) {
    base::Descriptor file{::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK)};
    if (!file) throw Failure{"Unreadable spreadsheet"};
    return read(Archive{std::move(file)});
}

}  // namespace

std::string spreadsheet_text(const std::filesystem::path& path) {
    const std::string extension = path.extension();
    if (extension == ".xls" || extension == ".xla") return read_xls(path);
    if (extension == ".xlsx" || extension == ".xlsm" || extension == ".xlam")
        return read_archive<read_xlsx>(path);
    if (extension == ".xlsb") return read_archive<read_xlsb>(path);
    if (extension == ".ods") return read_archive<read_ods>(path);
    for (const auto read : {read_xls, read_archive<read_xlsx>, read_archive<read_xlsb>}) {
        try {
            return read(path);
        } catch (const Failure&) {
        }
    }
    return read_archive<read_ods>(path);
}

}  // namespace attachments
