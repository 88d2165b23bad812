#include "store/payloads.h"

#include <cstring>

#include "base/failure.h"
#include "base/parallel.h"
#include "platform/seal.h"

namespace store {

namespace {

constexpr std::size_t most_cached = 64 << 20;
constexpr std::size_t worth_threads = 256 << 10;

std::string key_of(std::string_view table, std::string_view id) {
    std::string key;
    key.reserve(table.size() + 1 + id.size());
    key.append(table).append(1, ':').append(id);
    return key;
}

}  // namespace

std::string seal_payload(const Json& value) {
    // What is nested deeper could never be read again.
    if (base::is_deeper_than(value, base::max_json_depth)) throw Failure{"Invalid data"};
    return platform::seal(base::write_json(value));
}

Json open_payload(std::string_view sealed) {
    std::optional<Json> value = base::read_json(platform::open_sealed(sealed));
    if (!value) throw Failure{"Invalid encrypted data"};
    return std::move(*value);
}

std::uint64_t payload_digest(std::string_view sealed) {
    std::uint64_t digest = 0;
    std::memcpy(&digest, sealed.data(), std::min(sealed.size(), sizeof digest));
    return digest;
}

Record PayloadCache::find(std::string_view table, std::string_view id, std::string_view sealed) const {
    const auto found = entries_.find(key_of(table, id));
    if (found == entries_.end() || found->second.digest != payload_digest(sealed)) return nullptr;
    return found->second.record;
}

Record PayloadCache::open(std::string_view table, std::string_view id, std::string_view sealed) {
    if (Record known = find(table, id, sealed)) return known;
    auto record = std::make_shared<const Json>(open_payload(sealed));
    keep(key_of(table, id), sealed, record);
    return record;
}

std::vector<Record> PayloadCache::open_all(std::string_view table,
                                           const std::vector<StoredPayload>& payloads) {
    std::vector<Record> records(payloads.size());
    std::vector<std::size_t> missing;
    std::size_t bytes = 0;
    for (std::size_t i = 0; i < payloads.size(); ++i) {
        records[i] = find(table, payloads[i].id, payloads[i].sealed);
        if (records[i]) continue;
        missing.push_back(i);
        bytes += payloads[i].sealed.size();
    }
    const auto open = [&](std::size_t i) {
        records[missing[i]] = std::make_shared<const Json>(open_payload(payloads[missing[i]].sealed));
    };
    if (bytes < worth_threads) {
        for (std::size_t i = 0; i < missing.size(); ++i)
            open(i);
    } else {
        base::in_parallel(missing.size(), open);
    }
    for (const std::size_t i : missing)
        keep(key_of(table, payloads[i].id), payloads[i].sealed, records[i]);
    return records;
}

void PayloadCache::keep(std::string key, std::string_view sealed, const Record& record) {
    const auto old = entries_.find(key);
    if (old != entries_.end()) {
        bytes_ -= old->second.bytes;
        entries_.erase(old);
    }
    if (bytes_ + sealed.size() > most_cached) return;
    bytes_ += sealed.size();
    entries_.emplace(std::move(key), Entry{record, payload_digest(sealed), sealed.size()});
}

void PayloadCache::forget(std::string_view table, std::string_view id) {
    const auto found = entries_.find(key_of(table, id));
    if (found == entries_.end()) return;
    bytes_ -= found->second.bytes;
    entries_.erase(found);
}

void PayloadCache::clear() {
    entries_.clear();
    bytes_ = 0;
}

}  // namespace store
