#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "base/json.h"

namespace store {

// A stored record. Shared and never changed, so that lists can be filtered and written out without the lock.
using Record = std::shared_ptr<const Json>;

// Every payload column holds a record's JSON text, sealed for the user.
std::string seal_payload(const Json& value);
Json open_payload(std::string_view sealed);

// Tells whether a stored payload has changed, without opening it: every sealing begins with fresh random
// bytes.
std::uint64_t payload_digest(std::string_view sealed);

struct StoredPayload {
    std::string id;
    std::string sealed;
};

// Opened payloads by table and id, each with the digest of the stored bytes that it was opened from: whoever
// writes has nothing to do here. Holds 64 MiB of stored bytes; what comes later is opened at each reading.
class PayloadCache {
  public:
    Record open(std::string_view table, std::string_view id, std::string_view sealed);

    // Null unless these very bytes have been opened before.
    Record find(std::string_view table, std::string_view id, std::string_view sealed) const;

    // On all processors where that is worth it.
    std::vector<Record> open_all(std::string_view table, const std::vector<StoredPayload>& payloads);

    void forget(std::string_view table, std::string_view id);
    void clear();

  private:
    struct Entry {
        Record record;
        std::uint64_t digest;
        std::size_t bytes;
    };
    void keep(std::string key, std::string_view sealed, const Record& record);

    std::unordered_map<std::string, Entry> entries_;  // "table:id"
    std::size_t bytes_ = 0;
};

}  // namespace store
