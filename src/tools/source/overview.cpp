#include <chrono>
#include <fcntl.h>
#include <fmt/format.h>

#include "base/failure.h"
#include "base/sanitize.h"
#include "base/text.h"
#include "tools/source/tools.h"
#include "tools/source/walk.h"

namespace source {

namespace {

using std::chrono::steady_clock;

constexpr std::size_t max_counted = 50'000;
constexpr std::chrono::seconds count_timeout{3};

std::string summarize_files(const Project& project) {
    const auto end = steady_clock::now() + count_timeout;
    std::size_t count = 0;
    std::string newest;
    std::int64_t changed = 0;
    bool is_complete = true;
    walk(project, project.open(""), [&](const std::string& path, const struct stat& status) {
        if (count == max_counted || steady_clock::now() > end) return is_complete = false;
        if (count++ == 0 || status.st_mtim.tv_sec > changed) {
            newest = path;
            changed = status.st_mtim.tv_sec;
        }
        return true;
    });
    return fmt::format("{}{} files, newest change {} ({})", is_complete ? "" : "at least ", count,
                       count == 0 ? "-" : local_time(changed), base::to_single_line(newest));
}

std::optional<std::string> text_of(const Project& project, const char* name, std::size_t max_bytes) {
    try {
        return read_text(project.open(name), max_bytes);
    } catch (const Failure&) {
        return std::nullopt;
    }
}

std::string readme_excerpt(const Project& project) {
    for (const char* const name : {"README.md", "readme.md", "README.txt", "README"}) {
        const auto text = text_of(project, name, 65'536);
        if (!text) continue;
        std::vector<std::string> first;
        for (const std::string_view line : base::lines(*text)) {
            if (first.size() < 3 && !base::trim(line).empty()) first.emplace_back(line);
        }
        return std::string{base::first_characters(base::join(first, " / "), 240)};
    }
    return "";
}

std::string describe(const Project& project) {
    std::string line = summarize_files(project);
    const Json package =
        base::parse_json(text_of(project, "package.json", 1 << 20).value_or("")).value_or(nullptr);
    if (const auto version = base::optional_text(package, "version")) line += " · package.json " + *version;
    struct stat status {};
    if (::fstatat(project.folder(), ".git", &status, AT_SYMLINK_NOFOLLOW) == 0 && S_ISDIR(status.st_mode))
        line += " · git";
    const std::string readme = readme_excerpt(project);
    return readme.empty() ? line : line + "\n  README: " + readme;
}

}  // namespace

std::string list_projects(const SharedFolders& shared) {
    std::vector<std::string> lines;
    for (const std::string& name : shared.names) {
        try {
            lines.push_back("- " + name + ": " + describe(Project{shared, name}));
        } catch (const Failure&) {
            // Omit a folder that is unavailable; the others are still listed.
        }
    }
    return lines.empty() ? "No project folders are opened to agents." : base::join(lines, "\n");
}

}  // namespace source
