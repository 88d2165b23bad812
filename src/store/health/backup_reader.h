#pragma once

#include <filesystem>
#include <memory>
#include <stop_token>

#include "store/connection.h"
#include "store/health/temporary_file.h"

namespace health {

inline constexpr std::uintmax_t max_backup_bytes = std::uintmax_t{2} << 30;

// Opens a backup for reading: a plain database in place, without creating files beside it, or an archive,
// unpacked for the lifetime of the reader.
class BackupReader {
  public:
    explicit BackupReader(const std::filesystem::path& copy, const std::stop_token& stop = {});
    BackupReader(const BackupReader&) = delete;
    store::Connection& operator*() const { return *db_; }
    store::Connection* operator->() const { return db_.get(); }

  private:
    std::stop_token stop_;
    std::unique_ptr<TemporaryFile> unpacked_;
    std::unique_ptr<store::Connection> db_;
};

// Fails unless this is an intact database with all tables of a workspace. Doesn't open the records.
void verify_backup(store::Connection& db);

}  // namespace health
