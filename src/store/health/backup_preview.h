#pragma once

#include <filesystem>
#include <mutex>
#include <stop_token>

#include "base/files.h"
#include "base/guarded.h"
#include "base/json.h"
#include "store/connection.h"

namespace health {

// Keeps others from writing a copy while it is looked into and restored: who tries has to wait, and it shows.
class Hold {
  public:
    explicit Hold(const std::filesystem::path& copy);  // fails while somebody writes it
    int file() const { return file_.get(); }
    void check() const;                             // fails once the copy may have changed
    bool is_certain() const { return is_leased_; }  // some file systems cannot keep others away

  private:
    base::Descriptor file_;
    bool is_leased_ = false;
};

// Opens every record of a copy, on all processors, and fails where one doesn't.
void check_all_records(store::Connection& db, const std::stop_token& stop = {});

// Reads all of a copy, every record included, and gives {bytes, counts, filename, schema, token}. The token
// is the copy's fingerprint.
Json validate_backup(const std::filesystem::path& copy, const std::string& filename);

// The copy that a person looked into last: the same again is not checked twice.
class Previews {
  public:
    // By the name in the list of copies, which lie in the profile's folder for them.
    Json preview(const std::filesystem::path& profile, const std::string& filename);

  private:
    std::mutex mutex_;
    std::filesystem::path copy_ GUARDED_BY(mutex_);
    Json preview_ GUARDED_BY(mutex_);
};

// The copies of a profile as the person chooses among them, newest first: [{filename, bytes, createdAt}].
Json list_backups(const std::filesystem::path& profile);
std::filesystem::path find_backup(const std::filesystem::path& profile, const std::string& filename);

}  // namespace health
