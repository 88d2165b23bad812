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

// A stored record. Shared and immutable, so that lists can be filtered and serialized without the lock.
using Record = std::shared_ptr<const Json>;

// Every payload column holds a record's JSON text, sealed for the user.
std::string seal_payload(const Json& value);
Json open_payload(std::string_view sealed);

// Returns a value that changes whenever the payload is written, without opening it: every sealing begins with
// fresh random bytes.
std::uint64_t payload_digest(std::string_view sealed);

struct StoredPayload {
    std::string id;
    std::string sealed;
};

// Estimates the memory that the value takes, several times the size of its text if it has many small members.
std::size_t estimate_memory(const Json& value);

// Least-recently-used cache of opened payloads, by table and id. Each entry has the digest of its sealed
// bytes, so writers need not update the cache.
class PayloadCache {
  public:
    explicit PayloadCache(std::size_t max_bytes = 64 << 20) : max_bytes_(max_bytes) {}

    Record open(std::string_view table, std::string_view id, std::string_view sealed);

    // Opens payloads, in parallel if that is worthwhile. Those that can't be opened are null.
    std::vector<Record> open_all(std::string_view table, const std::vector<StoredPayload>& payloads);

    void remove(std::string_view table, std::string_view id);
    void clear();
    std::size_t bytes() const { return bytes_; }

  private:
    struct Entry {
        std::string key;  // "table:id"
        Record record;
        std::uint64_t digest;
        std::size_t bytes;
    };
    using EntryIterator = std::list<Entry>::iterator;
    Record find(const std::string& key, std::string_view sealed);
    void insert(std::string key, std::string_view sealed, const Record& record);
    void evict(EntryIterator entry);

    std::list<Entry> entries_;  // most recently used first
    std::unordered_map<std::string_view, EntryIterator> index_;
    std::size_t bytes_ = 0;
    std::size_t max_bytes_;
};

}  // namespace store
