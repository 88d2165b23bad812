#include "providers/agent_jobs.h"

#include <algorithm>
#include <chrono>

#include "base/files.h"

namespace providers {

namespace {

namespace fs = std::filesystem;
using Paths = std::vector<fs::path>;

constexpr int listing_depth = 6;
constexpr std::chrono::seconds stale_after{900};

void collect_files(const fs::path& folder, int depth, Paths& files) {
    for (const fs::path& entry : base::entries_of(folder)) {
        std::error_code error;
        const auto status = fs::status(entry, error);
        if (fs::is_regular_file(status)) files.push_back(entry);
        if (fs::is_directory(status) && depth > 0) collect_files(entry, depth - 1, files);
    }
}

bool is_stale(const fs::path& job, fs::file_time_type now) {
    auto newest = fs::file_time_type::min();
    for (const fs::path& file : list_files_under(job)) {
        std::error_code error;
        const auto written = fs::last_write_time(file, error);
        if (!error) newest = std::max(newest, written);
    }
    if (newest == fs::file_time_type::min() || newest > now) return true;
    return std::chrono::floor<std::chrono::seconds>(now - newest) > stale_after;
}

Paths job_folders(const fs::path& agent_home) {
    return base::entries_of(agent_home / "jobs");
}

void remove_stale(const Paths& job_folders) {
    const auto now = fs::file_time_type::clock::now();
    for (const fs::path& job : job_folders) {
        std::error_code error;
        if (fs::is_directory(job, error) && is_stale(job, now)) fs::remove_all(job, error);
    }
}

}  // namespace

Paths list_files_under(const fs::path& path) {
    std::error_code error;
    if (fs::is_regular_file(path, error)) return {path};
    Paths files;
    collect_files(path, listing_depth, files);
    return files;
}

base::Background::Work stale_job_cleanup(const fs::path& profile_folder) {
    Paths jobs;
    for (const fs::path& home : base::entries_of(profile_folder / "profiles")) {
        for (fs::path& job : job_folders(home))
            jobs.push_back(std::move(job));
    }
    return [jobs = std::move(jobs)](const std::stop_token&) { remove_stale(jobs); };
}

}  // namespace providers
