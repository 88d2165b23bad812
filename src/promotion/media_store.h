#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "store/profile.h"

// The media library: copies of pictures and videos, each of one project. A copy is a file in one folder of
// the profile and a record. The app and the tool servers of agents work with the same records at once, so
// whatever is read in order to write stands in one MediaWrite.
namespace promotion {

inline constexpr std::string_view copy_kind = "promotion-asset";
inline constexpr std::string_view job_kind = "promotion-media-job";
inline constexpr std::size_t most_copies = 500;                 // in a project
inline constexpr std::uint64_t most_copied_bytes = 2ULL << 30;  // in a project

std::filesystem::path library_folder(const std::filesystem::path& profile);  // of all copies

// The workspace as those reach it who also work with files: the app behind its lock, a tool server by a
// connection of its own.
class Library {
  public:
    Library(const store::Profile& profile) : profile_(profile.folder), workspace_(&profile.workspace) {}
    Library(std::filesystem::path profile, store::Connection& db) : profile_(std::move(profile)), db_(&db) {}

    const std::filesystem::path& profile() const { return profile_; }

    // One short step; files are handled before or after it.
    template <class Step>
    auto with(Step&& step) const {
        if (db_) return step(*db_);
        const auto db = workspace_->lock();
        return step(*db);
    }

  private:
    std::filesystem::path profile_;
    store::Workspace* workspace_ = nullptr;
    store::Connection* db_ = nullptr;
};

// Rolled back unless released.
class MediaWrite {
  public:
    explicit MediaWrite(store::Connection& db);
    void release();

  private:
    std::optional<store::Savepoint> savepoint_;
};

void require_existing_project(store::Connection& db, std::string_view project);

bool is_copy(const store::Record& record);  // false for none
bool is_project_picture(const store::Record& record, std::string_view project);

// All copies and jobs, oldest first. Chosen by their ids, which needs no look at any other record.
std::vector<store::Record> media_records(store::Connection& db);
std::vector<store::Record> copies_of(store::Connection& db, std::string_view project);

// Where a copy's file lies, links resolved. Fails when that is not in the library.
std::filesystem::path check_media_asset_path(const std::filesystem::path& profile, const Json& copy);

// Whether a project has room for one more file of that size; a failure says what to do.
void check_media_library_limit(store::Connection& db, std::string_view project, std::uint64_t bytes);
void save_media_asset_within_limit(store::Connection& db, const Json& copy);

// The agent of a run; null when there is none. Media show whose work they are long after the run has gone.
Json agent_of_run(store::Connection& db, const Json& run);

// The projects whose media a run may use: its own first, then those that it was given.
std::vector<std::string> run_projects(const Json& task);

// Whether agents may use what is in a project's library. Media from their own chat they may use anyway.
bool project_media_access_enabled(store::Connection& db, std::string_view project);
bool asset_granted_to_run(store::Connection& db, const Json& task, const store::Record& record);

}  // namespace promotion
