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

// Creates the file to reserve its name. Returns false if it already exists.
bool reserve(const fs::path& file) {
    const base::Descriptor made{::open(file.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0644)};
    if (made || errno == EEXIST) return static_cast<bool>(made);
    throw std::system_error{errno, std::generic_category()};
}

// Returns the path with `suffix` before the file extension. Shortens names that would be too long for a file.
fs::path path_with_suffix(const fs::path& folder, std::string_view name, const std::string& suffix) {
    constexpr std::size_t max_name = 255;  // bytes
    constexpr std::size_t max_extension = 20;
    const std::size_t dot = std::min(name.rfind('.'), name.size());
    const std::size_t end = dot == 0 || name.size() - dot > max_extension ? name.size() : dot;
    const std::string_view extension = name.substr(end);
    const std::size_t max_stem = max_name - suffix.size() - extension.size();
    return folder /
           fmt::format("{}{}{}", base::first_bytes(name.substr(0, end), max_stem), suffix, extension);
}

fs::path reserve_free_path(const fs::path& folder, const std::string& name) {
    if (fs::path file = path_with_suffix(folder, name, ""); reserve(file)) return file;
    for (int number = 2; number < 1000; ++number)
        if (fs::path file = path_with_suffix(folder, name, fmt::format(" ({})", number)); reserve(file))
            return file;
    fs::path file = path_with_suffix(folder, name, fmt::format(" ({})", base::new_uuid()));
    reserve(file);
    return file;
}

}  // namespace

fs::path save_download(const fs::path& downloaded, const fs::path& folder, std::string_view name) {
    fs::create_directories(folder);
    const fs::path file = reserve_free_path(folder, file_name(name));
    std::error_code rename_error;
    fs::rename(downloaded, file, rename_error);
    if (!rename_error) return file;
    try {
        fs::copy_file(downloaded, file, fs::copy_options::overwrite_existing);
    } catch (const fs::filesystem_error&) {
        std::error_code ignored;
        fs::remove(file, ignored);  // a partial file would look complete
        throw;
    }
    fs::remove(downloaded, rename_error);
    return file;
}

}  // namespace browser
