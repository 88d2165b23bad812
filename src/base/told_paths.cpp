#include "base/told_paths.h"

#include <algorithm>

#include "base/files.h"
#include "base/text.h"

namespace base {

namespace {

namespace fs = std::filesystem;

constexpr std::string_view invalid = "\xEF\xBF\xBD";

fs::path find_entry(const fs::path& folder, const fs::path& told) {
    std::error_code error;
    const bool is_literal = told.native().find(invalid) == std::string::npos;
    if (is_literal || fs::exists(fs::symlink_status(folder / told, error))) return folder / told;
    std::vector<fs::path> entries = entries_of(folder);
    std::erase_if(entries, [&](const fs::path& entry) {
        return valid_utf8(entry.filename().native()) != told.native();
    });
    return entries.size() == 1 ? entries.front() : folder / told;
}

}  // namespace

fs::path find_told(const fs::path& told) {
    fs::path found;
    for (const fs::path& part : told)
        found = find_entry(found, part);
    return fs::canonical(found);
}

}  // namespace base
