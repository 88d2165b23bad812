#include "store/payloads.h"

#include <cstring>

#include "base/failure.h"
#include "base/parallel.h"
#include "platform/seal.h"
#include "store/quick_record.h"

namespace store {

namespace {

constexpr std::size_t min_parallel_bytes = 256 << 10;

std::string key_of(std::string_view table, std::string_view id) {
    std::string key;
    key.reserve(table.size() + 1 + id.size());
    key.append(table).append(1, ':').append(id);
    return key;
}

// Size of a heap allocation, including the allocator's overhead.
constexpr std::size_t allocation_size(std::size_t bytes) {
    return (bytes + 8 + 15) / 16 * 16;
}

std::size_t heap_size(const std::string& text) {
    const bool is_inside = text.capacity() < sizeof text / 2;
    return is_inside ? 0 : allocation_size(text.capacity() + 1);
}

// Heap memory to which the value refers, without the value itself.
std::size_t heap_size(const Json& value) {
    if (value.is_string()) {
        const auto& text = value.get_ref<const std::string&>();
        return allocation_size(sizeof text) + heap_size(text);
    }
    if (value.is_array()) {
        const auto& items = value.get_ref<const Json::array_t&>();
        std::size_t bytes = allocation_size(sizeof items) + allocation_size(items.capacity() * sizeof(Json));
        for (const Json& item : items)
            bytes += heap_size(item);
        return bytes;
    }
    if (!value.is_object()) return 0;
    constexpr std::size_t links = 32;  // overhead of a map node
    const auto& members = value.get_ref<const Json::object_t&>();
    std::size_t bytes = allocation_size(sizeof members);
    for (const auto& [name, member] : members)
        bytes += allocation_size(links + sizeof name + sizeof member) + heap_size(name) + heap_size(member);
    return bytes;
}

Record open_or_null(std::string_view sealed) {
    try {
        return std::make_shared<const Json>(open_payload(sealed));
    } catch (const Failure&) {
        return nullptr;
    }
}

}  // namespace

std::string seal_payload(const Json& value) {
    // JSON with more levels could not be read again.
    if (base::is_deeper_than(value, base::max_json_depth)) throw Failure{"Invalid data"};
    return platform::seal(base::serialize_json(value));
}

Json open_payload(std::string_view sealed) {
    return QuickRecord{sealed}.tree();
}

std::uint64_t payload_digest(std::string_view sealed) {
    std::uint64_t digest = 0;
    std::memcpy(&digest, sealed.data(), std::min(sealed.size(), sizeof digest));
    return digest;
}

std::size_t estimate_memory(const Json& value) {
    return sizeof value + heap_size(value);
}

Record PayloadCache::find(const std::string& key, std::string_view sealed) {
    const auto found = index_.find(key);
    if (found == index_.end() || found->second->digest != payload_digest(sealed)) return nullptr;
    entries_.splice(entries_.begin(), entries_, found->second);
    return found->second->record;
}

Record PayloadCache::open(std::string_view table, std::string_view id, std::string_view sealed) {
    std::string key = key_of(table, id);
    if (Record known = find(key, sealed)) return known;
    auto record = std::make_shared<const Json>(open_payload(sealed));
    insert(std::move(key), sealed, record);
    return record;
}

std::vector<Record> PayloadCache::open_all(std::string_view table,
                                           const std::vector<StoredPayload>& payloads) {
    std::vector<Record> records(payloads.size());
    std::vector<std::size_t> missing;
    std::size_t bytes = 0;
    for (std::size_t i = 0; i < payloads.size(); ++i) {
        records[i] = find(key_of(table, payloads[i].id), payloads[i].sealed);
        if (records[i]) continue;
        missing.push_back(i);
        bytes += payloads[i].sealed.size();
    }
    const auto open = [&](std::size_t i) { records[missing[i]] = open_or_null(payloads[missing[i]].sealed); };
    if (bytes < min_parallel_bytes) {
        for (std::size_t i = 0; i < missing.size(); ++i)
            open(i);
    } else {
        base::in_parallel(missing.size(), open);
    }
    for (const std::size_t i : missing) {
        if (records[i]) insert(key_of(table, payloads[i].id), payloads[i].sealed, records[i]);
    }
    return records;
}

void PayloadCache::insert(std::string key, std::string_view sealed, const Record& record) {
    const auto old = index_.find(key);
    if (old != index_.end()) evict(old->second);
    const std::size_t bytes = estimate_memory(*record) + 2 * key.size() + sizeof(Entry);
    entries_.push_front({std::move(key), record, payload_digest(sealed), bytes});
    index_.emplace(entries_.front().key, entries_.begin());
    bytes_ += bytes;
    while (bytes_ > max_bytes_)
        evict(std::prev(entries_.end()));
}

void PayloadCache::evict(EntryIterator entry) {
    bytes_ -= entry->bytes;
    index_.erase(entry->key);
    entries_.erase(entry);
}

void PayloadCache::remove(std::string_view table, std::string_view id) {
    const auto found = index_.find(key_of(table, id));
    if (found != index_.end()) evict(found->second);
}

void PayloadCache::clear() {
    index_.clear();
    entries_.clear();
    bytes_ = 0;
}

}  // namespace store
