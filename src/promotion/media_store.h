#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "store/profile.h"

// The media library: copies of pictures and videos, each belonging to one project. A copy consists of a
// record and a file in a folder of the profile. The app and the tool servers of agents change the records
// concurrently, so reading a record and writing it back must happen within one MediaWrite.
namespace promotion {

inline constexpr std::string_view library_copy_kind = "promotion-asset";
inline constexpr std::string_view job_kind = "promotion-media-job";
inline constexpr std::size_t max_library_copies = 500;          // per project
inline constexpr std::uint64_t max_library_bytes = 2ULL << 30;  // per project

std::filesystem::path library_folder(const std::filesystem::path& profile);  // contains all copies

// Access to the workspace for code that also handles files: the app uses the locked workspace, a tool server
// its own connection.
class WorkspaceAccess {
  public:
    WorkspaceAccess(const store::Profile& profile)
        : profile_(profile.folder), workspace_(&profile.workspace) {}
    WorkspaceAccess(std::filesystem::path profile, store::Connection& db)
        : profile_(std::move(profile)), db_(&db) {}

    const std::filesystem::path& profile() const { return profile_; }

    // Runs one short step with the connection. Handle files before or after it.
    template <class Step>
    auto with_connection(Step&& step) const {
        if (db_) return step(*db_);
        const auto db = workspace_->lock();
        return step(*db);
    }

  private:
    std::filesystem::path profile_;
    store::Workspace* workspace_ = nullptr;
    store::Connection* db_ = nullptr;
};

// A group of writes to media records, rolled back unless released.
class MediaWrite {
  public:
    explicit MediaWrite(store::Connection& db);
    void release();

  private:
    std::optional<store::Savepoint> savepoint_;
};

void require_existing_project(store::Connection& db, std::string_view project);

bool is_library_copy(const store::Record& record);  // false for null
bool is_project_picture(const store::Record& record, std::string_view project);

// Returns all copies and jobs, oldest first. Selects them by id, without opening other records.
std::vector<store::Record> media_records(store::Connection& db);
std::vector<store::Record> project_copies(store::Connection& db, std::string_view project);

// Returns the resolved path of a copy's file. Fails if it is not in the library.
std::filesystem::path check_media_asset_path(const std::filesystem::path& profile, const Json& copy);

// Both fail if the project has no room for another file, with a message that tells what to do.
void check_media_library_limit(store::Connection& db, std::string_view project, std::uint64_t bytes);
void save_media_asset_within_limit(store::Connection& db, const Json& copy);

// Returns the id of the run's agent, null if there is none. Copies store it, because they outlive the run.
Json agent_of_run(store::Connection& db, const Json& run);

// Returns the projects whose media a run may use: its own first, then those that it was given.
std::vector<std::string> run_projects(const Json& task);

// Whether agents may use the project's library. Media from their own chat are always allowed.
bool project_media_access_enabled(store::Connection& db, std::string_view project);
bool asset_granted_to_run(store::Connection& db, const Json& task, const store::Record& record);

}  // namespace promotion
