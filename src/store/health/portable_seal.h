#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "store/connection.h"

// What a user's own key seals opens for nobody else. In a copy for another computer the same values are
// sealed under a password.
namespace health {

class PasswordKey {
  public:
    PasswordKey(std::string_view password, std::string_view salt);
    ~PasswordKey();
    PasswordKey(const PasswordKey&) = delete;

    std::string seal(std::string_view text) const;
    std::string open(std::string_view sealed) const;

    // A value that tells a right password from a wrong one.
    std::string check_value() const;
    void check(std::string_view value) const;  // fails with "Wrong password"

  private:
    std::string key_;
};

using BlobColumn = std::pair<std::string, std::string>;  // table and column
std::vector<BlobColumn> blob_columns(store::Connection& db);

// Both go through all values of those columns and give how many they changed. What does not open stays.
std::int64_t seal_for_password(store::Connection& db, const std::vector<BlobColumn>& columns,
                               const PasswordKey& key);
std::int64_t seal_for_user(store::Connection& db, const std::vector<BlobColumn>& columns,
                           const PasswordKey& key);

}  // namespace health
