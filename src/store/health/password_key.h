#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "store/connection.h"

// Encryption of a portable copy. Only the user's own key opens their records, so the copy has the same values
// encrypted with a password.
namespace health {

class PasswordKey {
  public:
    PasswordKey(std::string_view password, std::string_view salt);
    ~PasswordKey();
    PasswordKey(const PasswordKey&) = delete;

    std::string seal(std::string_view text) const;
    std::string open(std::string_view sealed) const;

    // Returns a value by which check() tells a right password from a wrong one.
    std::string check_value() const;
    void check(std::string_view value) const;  // fails with "Wrong password"

  private:
    std::string key_;
};

using BlobColumn = std::pair<std::string, std::string>;  // table and column
std::vector<BlobColumn> blob_columns(store::Connection& db);

// Both convert all values of the columns and return the number of changed ones. Values that can't be opened
// stay as they are.
std::int64_t seal_for_password(store::Connection& db, const std::vector<BlobColumn>& columns,
                               const PasswordKey& key);
std::int64_t seal_for_user(store::Connection& db, const std::vector<BlobColumn>& columns,
                           const PasswordKey& key);

}  // namespace health
