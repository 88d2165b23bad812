#pragma once

#include <filesystem>
#include <mutex>
#include <stop_token>

#include "base/files.h"
#include "base/guarded.h"
#include "base/json.h"
#include "store/connection.h"

namespace health {

// Protects a backup from changes while it is checked and restored. Writers have to wait, and check() detects
// them.
class BackupLease {
  public:
    explicit BackupLease(const std::filesystem::path& copy);  // fails while it is open for writing
    int file() const { return file_.get(); }
    void check() const;                              // fails if the copy may have changed
    bool is_enforced() const { return is_leased_; }  // false on file systems without leases

  private:
    base::Descriptor file_;
    bool is_leased_ = false;
};

// Opens every record of a copy, in parallel, and fails if one can't be opened.
void check_all_records(store::Connection& db, const std::stop_token& stop = {});

// Checks a backup completely, including every record. Returns {bytes, counts, filename, schema, token}, where
// `token` is the fingerprint of the file.
Json validate_backup(const std::filesystem::path& copy, const std::string& filename);

// Caches the preview of the last backup, so that it isn't checked twice.
class PreviewCache {
  public:
    // `filename`: its name in the list of backups, all of which are in the profile's backup folder.
    Json preview(const std::filesystem::path& profile, const std::string& filename);

  private:
    std::mutex mutex_;
    std::filesystem::path copy_ GUARDED_BY(mutex_);
    Json preview_ GUARDED_BY(mutex_);
};

// Returns the backups of a profile, newest first: [{filename, bytes, createdAt}].
Json list_backups(const std::filesystem::path& profile);
std::filesystem::path find_backup(const std::filesystem::path& profile, const std::string& filename);

}  // namespace health
