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

// Returns the path with `mark` before the file extension. Shortens names that would be too long for a file.
fs::path marked(const fs::path& folder, std::string_view name, const std::string& mark) {
    constexpr std::size_t longest = 255;  // bytes
    constexpr std::size_t longest_ending = 20;
    const std::size_t dot = std::min(name.rfind('.'), name.size());
    const std::size_t end = dot == 0 || name.size() - dot > longest_ending ? name.size() : dot;
    const std::string_view ending = name.substr(end);
    const std::size_t room = longest - mark.size() - ending.size();
    return folder / fmt::format("{}{}{}", base::first_bytes(name.substr(0, end), room), mark, ending);
}

fs::path reserve_like(const fs::path& folder, const std::string& name) {
    if (fs::path file = marked(folder, name, ""); reserve(file)) return file;
    for (int number = 2; number < 1000; ++number)
        if (fs::path file = marked(folder, name, fmt::format(" ({})", number)); reserve(file)) return file;
    fs::path file = marked(folder, name, fmt::format(" ({})", base::new_uuid()));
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
        fs::remove(file, ignored);  // a partial file would look complete
        throw;
    }
    fs::remove(fetched, is_elsewhere);
    return file;
}

}  // namespace browser
