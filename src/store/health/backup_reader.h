#pragma once

#include <filesystem>
#include <memory>
#include <stop_token>

#include "store/connection.h"
#include "store/health/temporary_file.h"

namespace health {

inline constexpr std::uintmax_t largest_backup = std::uintmax_t{2} << 30;

// A copy of the workspace that is read: a plain database in its place, without leaving anything beside it, or
// an archive, unpacked for as long as the reader lives.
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

// Whether it is a sound database with all the tables of a workspace. What lies in its records is not looked
// at.
void verify_backup(store::Connection& db);

}  // namespace health
