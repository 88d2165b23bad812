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

// Something that a restore point does not hold, as it was then.
struct Unheld {
    std::string path;
    std::uint64_t size = 0;
    std::int64_t modified = 0;  // in nanoseconds; 0: only whether it is there counts
    bool operator==(const Unheld&) const = default;
};

// What a restore point holds beside the project's ordinary files, and what it does not hold. Paths are bytes,
// relative to the folder.
struct Coverage {
    std::uint64_t included = 0;  // ignored files that were taken in
    std::uint64_t bytes = 0;
    std::vector<Omission> omitted;           // would belong in, but could not be taken
    std::vector<std::string> excluded;       // files and whole folders that the rules leave out
    std::vector<std::string> empty_folders;  // without anything that is held: git knows none
    std::vector<std::string> owners_alone;   // files and folders that nobody else may read: git forgets that
    std::vector<Unheld> unheld;              // what was left out, to tell later what became of it
};

void check_restore_point_id(std::string_view id);

std::string encode_restore_point_coverage(const Coverage& coverage);
Coverage decode_restore_point_coverage(std::string_view text);

void save_coverage(const std::filesystem::path& store, std::string_view id, const Coverage& coverage);

// A restore point without a record left nothing out.
Coverage read_coverage(const std::filesystem::path& store, std::string_view id);

// What a run's record tells about it, with the first hundred names of each list.
Json summarize(const Coverage& coverage);

}  // namespace restore_points
