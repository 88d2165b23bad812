#include "browser/downloads.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <system_error>

#include "base/files.h"
#include "base/ids.h"
#include "base/text.h"

namespace browser {

namespace {

namespace fs = std::filesystem;

std::string file_name(std::string_view proposed) {
    const std::string_view last = proposed.substr(proposed.find_last_of("/\\") + 1);
    const bool is_name = !last.empty() && last != "." && last != ".." && base::is_utf8(last);
    return std::string{is_name ? last : "download"};
}

// Makes the file, so that nobody else takes its name meanwhile.
bool reserve(const fs::path& file) {
    const base::Descriptor made{::open(file.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0644)};
    if (made || errno == EEXIST) return static_cast<bool>(made);
    throw std::system_error{errno, std::generic_category()};
}

fs::path reserve_like(const fs::path& folder, const std::string& name) {
    const std::size_t dot = name.rfind('.');
    const std::size_t end = dot == 0 ? name.npos : dot;
    const std::string stem = name.substr(0, end), extension = end == name.npos ? "" : name.substr(end);
    if (reserve(folder / name)) return folder / name;
    for (int number = 2; number < 1000; ++number) {
        const fs::path file = folder / fmt::format("{} ({}){}", stem, number, extension);
        if (reserve(file)) return file;
    }
    const fs::path file = folder / fmt::format("{} ({}){}", stem, base::new_uuid(), extension);
    reserve(file);
    return file;
}

}  // namespace

fs::path keep_download(const fs::path& fetched, const fs::path& folder, std::string_view name) {
    fs::create_directories(folder);
    const fs::path file = reserve_like(folder, file_name(name));
    std::error_code is_elsewhere;
    fs::rename(fetched, file, is_elsewhere);
    if (!is_elsewhere) return file;
    try {
        fs::copy_file(fetched, file, fs::copy_options::overwrite_existing);
    } catch (const fs::filesystem_error&) {
        std::error_code ignored;
        fs::remove(file, ignored);  // half of it would look like the whole
        throw;
    }
    fs::remove(fetched, is_elsewhere);
    return file;
}

}  // namespace browser
