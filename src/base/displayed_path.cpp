#include "base/displayed_path.h"

#include <algorithm>

#include "base/files.h"
#include "base/text.h"

namespace base {

namespace {

namespace fs = std::filesystem;

constexpr std::string_view replacement_character = "\xEF\xBF\xBD";

fs::path find_entry(const fs::path& folder, const fs::path& displayed) {
    std::error_code error;
    const bool is_literal = displayed.native().find(replacement_character) == std::string::npos;
    if (is_literal || fs::exists(fs::symlink_status(folder / displayed, error))) return folder / displayed;
    std::vector<fs::path> entries = entries_of(folder);
    std::erase_if(entries, [&](const fs::path& entry) {
        return valid_utf8(entry.filename().native()) != displayed.native();
    });
    return entries.size() == 1 ? entries.front() : folder / displayed;
}

}  // namespace

fs::path find_displayed_path(const fs::path& displayed) {
    fs::path found;
    for (const fs::path& part : displayed)
        found = find_entry(found, part);
    return fs::canonical(found);
}

}  // namespace base
