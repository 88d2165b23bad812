#include <algorithm>
#include <fcntl.h>

#include "archives/module/archive.h"
#include "attachments/documents/documents.h"
#include "attachments/documents/package.h"
#include "attachments/documents/spreadsheet.h"
#include "attachments/documents/unpack.h"

namespace {

constexpr std::size_t max_markup = 64 << 20;

std::vector<std::string> member_names(const std::filesystem::path& path) {
    const archives::Archive archive{
        base::Descriptor{::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK)}};
    std::vector<std::string> names;
    for (std::uint64_t i = 0; i < std::min<std::uint64_t>(archive.size(), 5000); ++i)
        names.push_back(archive.name(i));
    return names;
}

std::string word_markup(std::string_view archive) {
    const archives::Archive file{archive};
    attachments::UnpackLimit limit;
    const std::string body = attachments::Relations{file, "", limit}.part_of_kind("officeDocument");
    return file.read(body.empty() ? "word/document.xml" : body, max_markup);
}

}  // namespace

extern "C" const attachments::Documents tavrel_documents{.unpack_zip = attachments::unpack_zip,
                                                         .member_names = member_names,
                                                         .spreadsheet_text = attachments::spreadsheet_text,
                                                         .word_markup = word_markup};
