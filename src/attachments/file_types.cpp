#include "attachments/file_types.h"

#include <algorithm>

#include "base/text.h"

namespace attachments {

std::string extension_of(const std::filesystem::path& path) {
    const std::string extension = path.extension();
    if (extension.empty() || !base::is_utf8(extension)) return "";
    return base::lower(extension.substr(1));
}

std::string_view picture_type(const std::filesystem::path& path) {
    constexpr std::pair<std::string_view, std::string_view> types[] = {{"png", "image/png"},
                                                                       {"jpg", "image/jpeg"},
                                                                       {"jpeg", "image/jpeg"},
                                                                       {"gif", "image/gif"},
                                                                       {"webp", "image/webp"}};
    const std::string extension = extension_of(path);
    for (const auto& [known, type] : types)
        if (extension == known) return type;
    return {};
}

bool is_picture(const std::filesystem::path& path) {
    return !picture_type(path).empty();
}

bool is_spreadsheet(std::string_view extension) {
    constexpr std::string_view known[] = {"xlsx", "xlsm", "xlsb", "xls", "ods"};
    return std::ranges::count(known, extension) > 0;
}

}  // namespace attachments
