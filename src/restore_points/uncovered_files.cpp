#include "restore_points/uncovered_files.h"

#include <algorithm>
#include <array>
#include <fnmatch.h>
#include <optional>
#include <sys/stat.h>

namespace restore_points {

namespace fs = std::filesystem;

namespace {

constexpr std::size_t max_recorded = 20'000;

std::optional<struct stat> read_status(const fs::path& path) {
    struct stat status {};
    if (::lstat(path.c_str(), &status) != 0) return {};
    return status;
}

std::int64_t time_of(const struct stat& status) {
    return std::int64_t{status.st_mtim.tv_sec} * 1'000'000'000 + status.st_mtim.tv_nsec;
}

template <std::size_t count>
bool matches_any(const std::array<const char*, count>& patterns, const std::string& path) {
    const std::string name = fs::path{path}.filename().string();
    return std::ranges::any_of(patterns,
                               [&](const char* pattern) { return ::fnmatch(pattern, name.c_str(), 0) == 0; });
}

// Whether the file is temporary, such as those next to a database while it is in use.
bool is_temporary(const std::string& path) {
    return matches_any(std::array{"*.db-*", "*.sqlite*-*", "*.lock", "*.pid", "*.tmp", "*.swp"}, path);
}

// Whether the user would miss the file. Logs and build output change with every run, and nobody wants them
// back.
bool is_valuable(const std::string& path) {
    return matches_any(
        std::array{".env*", "env.*", "*.pem", "*.key", "*.pfx", "*.p12", "*.kdbx", "*.db", "*.sqlite*",
                   ".credentials*", "credentials.json", "auth.json", "tokens.json"},
        path);
}

}  // namespace

std::vector<UncoveredFile> record_uncovered_files(const fs::path& folder, const Coverage& coverage) {
    std::vector<UncoveredFile> recorded;
    const auto record = [&](const std::string& path, bool is_work) {
        if (recorded.size() == max_recorded || is_temporary(path)) return;
        const auto status = read_status(folder / path);
        if (!status) return;
        const bool is_compared = S_ISREG(status->st_mode) && (is_work || is_valuable(path));
        recorded.push_back({path, is_compared ? static_cast<std::uint64_t>(status->st_size) : 0,
                            is_compared ? time_of(*status) : 0});
    };
    for (const Omission& omission : coverage.omitted)
        record(omission.path, true);
    for (const std::string& path : coverage.excluded)
        record(path, false);
    return recorded;
}

std::vector<Change> find_lost_files(const fs::path& folder, const std::vector<UncoveredFile>& recorded) {
    std::vector<Change> lost;
    for (const auto& [path, size, modified] : recorded) {
        const auto status = read_status(folder / path);
        if (!status) {
            lost.push_back({"D", path});
        } else if (modified != 0 &&
                   (static_cast<std::uint64_t>(status->st_size) != size || time_of(*status) != modified)) {
            lost.push_back({"M", path});
        }
    }
    // Lists databases and keys before build output.
    std::ranges::stable_partition(lost, [](const Change& change) { return is_valuable(change.path); });
    return lost;
}

}  // namespace restore_points
