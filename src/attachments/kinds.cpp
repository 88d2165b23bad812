#include "attachments/kinds.h"

#include <algorithm>

#include "base/text.h"

namespace attachments {

std::string extension_of(const std::filesystem::path& path) {
    const std::string extension = path.extension();
    if (extension.empty() || !base::is_utf8(extension)) return "";
    return base::lower(extension.substr(1));
}

bool is_picture(const std::filesystem::path& path) {
    constexpr std::string_view pictures[] = {"png", "jpg", "gif", "jpeg", "webp"};
    return std::ranges::count(pictures, extension_of(path)) > 0;
}

}  // namespace attachments
