#include "tools/source/project.h"

#include <algorithm>
#include <fcntl.h>

#include "base/accents.h"
#include "base/failure.h"
#include "base/open_files.h"
#include "base/text.h"
#include "platform/program_home.h"

namespace source {

namespace {

namespace fs = std::filesystem;

constexpr const char* foreign = "Use a path inside the project";
constexpr const char* outside = "This path leads outside the project";
constexpr const char* credentials = "Credential files are not available through source tools";
constexpr const char* denied_by_user =
    "The user's settings keep this from agents (permissions.deny of Claude Code). Work without it";
constexpr const char* unavailable = "Source path is unavailable";

// Converts an agent's path, in the notation of any operating system, to one relative to the project.
fs::path read_path(std::string_view written) {
    std::string path{written};
    std::ranges::replace(path, '\\', '/');
    path.erase(0, path.find_first_not_of('/'));
    if (path.size() > 1 && path[1] == ':' && base::is_letter(static_cast<unsigned char>(path[0])))
        throw Failure{foreign};
    if (path.find('\0') != std::string::npos) throw Failure{unavailable};
    fs::path inner;
    for (const std::string_view step : base::split(path, '/')) {
        if (step == "..") throw Failure{foreign};
        if (!step.empty() && step != ".") inner /= step;
    }
    return inner;
}

// Returns the path as it is on the disk. Agents write accents in one form only, but files from a Mac use
// another one.
fs::path as_stored(const fs::path& folder, const fs::path& path) {
    fs::path found;
    for (const fs::path& step : path) {
        std::error_code error;
        fs::path name = step;
        if (!fs::exists(fs::symlink_status(folder / found / step, error))) {
            for (const fs::path& entry : base::entries_of(folder / found))
                if (base::compose_accents(entry.filename().native()) == base::compose_accents(step.native()))
                    name = entry.filename();
        }
        found /= name;
    }
    return found;
}

fs::path path_inside(const fs::path& folder, const fs::path& resolved) {
    const auto [end, rest] = std::mismatch(folder.begin(), folder.end(), resolved.begin(), resolved.end());
    if (end != folder.end()) throw Failure{outside};
    fs::path inner;
    std::for_each(rest, resolved.end(), [&](const fs::path& step) { inner /= step; });
    return inner;
}

}  // namespace

SharedFolders::SharedFolders(fs::path folder, std::string_view separated_names, std::string_view target)
    : base(std::move(folder)), copy_target(target == "-" ? std::string_view{} : target) {
    for (const std::string_view name : base::split(separated_names, '|')) {
        if (!name.empty()) names.emplace_back(name);
    }
}

OpenEntry open_entry(int folder, const char* name) {
    // O_NONBLOCK: a pipe without a writer would block the server.
    constexpr int flags = O_RDONLY | O_NONBLOCK | O_NOFOLLOW | O_NOCTTY | O_CLOEXEC;
    OpenEntry entry{base::Descriptor{::openat(folder, name, flags)}};
    if (!entry.file) throw Failure{"Source file is unavailable"};
    if (::fstat(entry.file.get(), &entry.status) != 0)
        throw Failure{"Cannot verify the source file identity"};
    if (S_ISDIR(entry.status.st_mode)) return entry;
    if (!S_ISREG(entry.status.st_mode)) throw Failure{"Source file is unavailable"};
    // Another hard link may be outside the project.
    if (entry.status.st_nlink > 1) throw Failure{"Hard-linked files are not available through source tools"};
    return entry;
}

std::string read_text(const OpenEntry& entry, std::size_t max_bytes) {
    if (!S_ISREG(entry.status.st_mode)) throw Failure{"File not found"};
    if (static_cast<std::size_t>(entry.status.st_size) > max_bytes)
        throw Failure{
            "This text file is too large to read here. Split it into smaller files (at most 8 MiB)."};
    std::string text = base::or_fail("Cannot read the file",
                                     [&] { return base::read_open_file(entry.file.get(), max_bytes + 1); });
    if (text.size() > max_bytes) throw Failure{"The file grew beyond the text size limit"};
    if (text.substr(0, 4096).find('\0') != std::string::npos) throw Failure{"This is a binary file"};
    return base::is_utf8(text) ? text : base::valid_utf8(text);
}

Project::Project(const SharedFolders& shared, std::string_view name) {
    if (std::ranges::count(shared.names, name) == 0)
        throw Failure{std::string{name} + " is not one of the folders the user opened to agents"};
    const auto resolve = [&] { return fs::canonical(shared.base / name); };
    path_ = base::or_fail("Project folder is unavailable", resolve);
    if (is_sensitive(name) || is_sensitive(path_))
        throw Failure{"Credential and configuration folders are not source folders"};
    const base::Descriptor top{::open("/", O_PATH | O_CLOEXEC)};
    folder_ = base::open_folder(top.get(), path_.relative_path());
    if (!folder_) throw Failure{"Project folder is unavailable"};
    const fs::path usual = platform::home_folder() / platform::claude_home.default_folder;
    denied_files_ = DeniedFiles{shared.claude_home.empty() ? usual : shared.claude_home,
                                {path_, shared.base / name, shared.original}};
}

OpenEntry Project::open(std::string_view written) const {
    const fs::path inner = as_stored(path_, read_path(written));
    if (is_sensitive(inner)) throw Failure{credentials};
    const fs::path resolved = base::or_fail(unavailable, [&] { return fs::canonical(path_ / inner); });
    const fs::path real = path_inside(path_, resolved);
    if (is_sensitive(real)) throw Failure{credentials};
    if (is_denied(inner) || is_denied(real)) throw Failure{denied_by_user};
    const base::Descriptor parent = base::open_folder(folder_.get(), real.parent_path());
    if (!parent) throw Failure{unavailable};
    OpenEntry entry = open_entry(parent.get(), real.empty() ? "." : real.filename().c_str());
    entry.path = real;
    return entry;
}

}  // namespace source
