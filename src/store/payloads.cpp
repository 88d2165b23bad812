#include "store/payloads.h"

#include <cstring>

#include "base/failure.h"
#include "base/parallel.h"
#include "platform/seal.h"
#include "store/quick_record.h"

namespace store {

namespace {

constexpr std::size_t worth_threads = 256 << 10;

std::string key_of(std::string_view table, std::string_view id) {
    std::string key;
    key.reserve(table.size() + 1 + id.size());
    key.append(table).append(1, ':').append(id);
    return key;
}

// Size of a heap allocation, including the allocator's overhead.
constexpr std::size_t piece(std::size_t bytes) {
    return (bytes + 8 + 15) / 16 * 16;
}

std::size_t memory_beside(const std::string& text) {
    const bool is_inside = text.capacity() < sizeof text / 2;
    return is_inside ? 0 : piece(text.capacity() + 1);
}

// Heap memory to which the value refers, without the value itself.
std::size_t memory_beside(const Json& value) {
    if (value.is_string()) {
        const auto& text = value.get_ref<const std::string&>();
        return piece(sizeof text) + memory_beside(text);
    }
    if (value.is_array()) {
        const auto& items = value.get_ref<const Json::array_t&>();
        std::size_t bytes = piece(sizeof items) + piece(items.capacity() * sizeof(Json));
        for (const Json& item : items)
            bytes += memory_beside(item);
        return bytes;
    }
    if (!value.is_object()) return 0;
    constexpr std::size_t links = 32;  // overhead of a map node
    const auto& members = value.get_ref<const Json::object_t&>();
    std::size_t bytes = piece(sizeof members);
    for (const auto& [name, member] : members)
        bytes += piece(links + sizeof name + sizeof member) + memory_beside(name) + memory_beside(member);
    return bytes;
}

Record open_or_leave(std::string_view sealed) {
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
    return platform::seal(base::write_json(value));
}

Json open_payload(std::string_view sealed) {
    return QuickRecord{sealed}.tree();
}

std::uint64_t payload_digest(std::string_view sealed) {
    std::uint64_t digest = 0;
    std::memcpy(&digest, sealed.data(), std::min(sealed.size(), sizeof digest));
    return digest;
}

std::size_t memory_of(const Json& value) {
    return sizeof value + memory_beside(value);
}

Record PayloadCache::find(const std::string& key, std::string_view sealed) {
    const auto found = places_.find(key);
    if (found == places_.end() || found->second->digest != payload_digest(sealed)) return nullptr;
    entries_.splice(entries_.begin(), entries_, found->second);
    return found->second->record;
}

Record PayloadCache::open(std::string_view table, std::string_view id, std::string_view sealed) {
    std::string key = key_of(table, id);
    if (Record known = find(key, sealed)) return known;
    auto record = std::make_shared<const Json>(open_payload(sealed));
    keep(std::move(key), sealed, record);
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
    const auto open = [&](std::size_t i) {
        records[missing[i]] = open_or_leave(payloads[missing[i]].sealed);
    };
    if (bytes < worth_threads) {
        for (std::size_t i = 0; i < missing.size(); ++i)
            open(i);
    } else {
        base::in_parallel(missing.size(), open);
    }
    for (const std::size_t i : missing) {
        if (records[i]) keep(key_of(table, payloads[i].id), payloads[i].sealed, records[i]);
    }
    return records;
}

void PayloadCache::keep(std::string key, std::string_view sealed, const Record& record) {
    const auto old = places_.find(key);
    if (old != places_.end()) drop(old->second);
    const std::size_t bytes = memory_of(*record) + 2 * key.size() + sizeof(Entry);
    entries_.push_front({std::move(key), record, payload_digest(sealed), bytes});
    places_.emplace(entries_.front().key, entries_.begin());
    bytes_ += bytes;
    while (bytes_ > most_)
        drop(std::prev(entries_.end()));
}

void PayloadCache::drop(Place entry) {
    bytes_ -= entry->bytes;
    places_.erase(entry->key);
    entries_.erase(entry);
}

void PayloadCache::forget(std::string_view table, std::string_view id) {
    const auto found = places_.find(key_of(table, id));
    if (found != places_.end()) drop(found->second);
}

void PayloadCache::clear() {
    places_.clear();
    entries_.clear();
    bytes_ = 0;
}

}  // namespace store
