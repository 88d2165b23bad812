#pragma once

#include <cstdint>
#include <list>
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

// About as many bytes as the value takes in memory: several times its text where it has many small members.
std::size_t memory_of(const Json& value);

// Opened payloads by table and id, each with the digest of the stored bytes that it was opened from: whoever
// writes has nothing to do here. What was longest unused goes first.
class PayloadCache {
  public:
    explicit PayloadCache(std::size_t most_bytes = 64 << 20) : most_(most_bytes) {}

    Record open(std::string_view table, std::string_view id, std::string_view sealed);

    // On all processors where that is worth it. What cannot be opened is null.
    std::vector<Record> open_all(std::string_view table, const std::vector<StoredPayload>& payloads);

    void forget(std::string_view table, std::string_view id);
    void clear();
    std::size_t bytes() const { return bytes_; }

  private:
    struct Entry {
        std::string key;  // "table:id"
        Record record;
        std::uint64_t digest;
        std::size_t bytes;
    };
    using Place = std::list<Entry>::iterator;
    Record find(const std::string& key, std::string_view sealed);
    void keep(std::string key, std::string_view sealed, const Record& record);
    void drop(Place entry);

    std::list<Entry> entries_;  // the last used first
    std::unordered_map<std::string_view, Place> places_;
    std::size_t bytes_ = 0;
    std::size_t most_;
};

}  // namespace store
