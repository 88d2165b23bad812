#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"

namespace restore_points {

struct Omission {
    std::string path;
    std::string reason;  // "file-limit", "file-count", "total-limit", "unreadable"
    bool operator==(const Omission&) const = default;
};

// Something that a restore point doesn't contain, with its state at that time.
struct UncoveredFile {
    std::string path;
    std::uint64_t size = 0;
    std::int64_t modified = 0;  // in nanoseconds; 0 if only its existence matters
    bool operator==(const UncoveredFile&) const = default;
};

// Files that a restore point contains in addition to the project's ordinary ones, and files that it doesn't
// contain. Paths are bytes, relative to the folder.
struct Coverage {
    std::uint64_t included = 0;  // number of included files that git ignores
    std::uint64_t bytes = 0;
    std::vector<Omission> omitted;           // should be included, but couldn't be
    std::vector<std::string> excluded;       // files and folders that the rules exclude
    std::vector<std::string> empty_folders;  // folders without included files, which git doesn't store
    std::vector<std::string> owner_only;     // accessible only to their owner, which git doesn't store
    std::vector<UncoveredFile> uncovered;    // state of what was left out, to detect later changes
};

void check_restore_point_id(std::string_view id);

std::string encode_restore_point_coverage(const Coverage& coverage);
Coverage decode_restore_point_coverage(std::string_view text);

void save_coverage(const std::filesystem::path& store, std::string_view id, const Coverage& coverage);

// Returns an empty record if there is none: the restore point left nothing out.
Coverage read_coverage(const std::filesystem::path& store, std::string_view id);

// Returns a summary for a run's record, with the first hundred names of each list.
Json summarize(const Coverage& coverage);

}  // namespace restore_points
