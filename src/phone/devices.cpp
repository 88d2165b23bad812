#include "phone/devices.h"

#include "base/failure.h"
#include "base/ids.h"
#include "base/members.h"
#include "base/text.h"
#include "base/time.h"
#include "store/records.h"

namespace phone {

namespace {

constexpr const char* row_id = "mobile-devices";
constexpr std::size_t min_token_length = 32;
constexpr std::size_t max_name_length = 60;
constexpr std::int64_t last_seen_interval = 300;

void save_paired_devices(store::Connection& db, const Json& devices) {
    store::save_record(db, store::Table::settings, {{"id", row_id}, {"devices", devices}});
}

// Returns an array, empty if the list is missing or damaged. Fails if the row can't be opened.
Json load_paired_devices(store::Connection& db) {
    const store::Record row = store::load_record_strict(db, store::Table::settings, row_id);
    return row ? base::array(*row, "devices") : Json::array();
}

}  // namespace

Json list_paired_device_views(store::Connection& db) {
    const store::Record row = store::load_record(db, store::Table::settings, row_id);
    Json views = Json::array();
    for (const Json& device : row ? base::array(*row, "devices") : Json::array())
        views.push_back(base::members(device, {"createdAt", "id", "lastSeen", "name"}));
    return views;
}

std::string add_device(store::Connection& db, std::string_view name) {
    std::string token = random_text("ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789", 48);
    Json devices = load_paired_devices(db);
    const std::int64_t now = base::now_seconds();
    devices.push_back({{"id", base::new_uuid()},
                       {"name", base::first_characters(name, max_name_length)},
                       {"hash", base::sha256_hex(token)},
                       {"createdAt", now},
                       {"lastSeen", now}});
    save_paired_devices(db, devices);
    return token;
}

void remove_device(store::Connection& db, std::string_view id) {
    Json remaining = Json::array();
    for (const Json& device : load_paired_devices(db))
        if (!base::text_equals(device, "id", id)) remaining.push_back(device);
    save_paired_devices(db, remaining);
}

std::optional<Json> find_device_by_token(store::Connection& db, std::string_view token) {
    if (token.size() < min_token_length) return std::nullopt;
    const std::string digest = base::sha256_hex(token);
    for (const Json& device : load_paired_devices(db))
        if (base::text_equals(device, "hash", digest)) return device;
    return std::nullopt;
}

std::optional<Json> find_device(store::Connection& db, std::string_view authorization) {
    constexpr std::string_view scheme = "Bearer ";
    if (!authorization.starts_with(scheme)) return std::nullopt;
    return find_device_by_token(db, authorization.substr(scheme.size()));
}

void touch_device_last_seen(store::Connection& db, const Json& device) {
    const std::int64_t now = base::now_seconds();
    const std::int64_t before = base::integer(device, "lastSeen", -1);
    if (before >= 0 && now - before <= last_seen_interval) return;
    Json devices = load_paired_devices(db);
    for (Json& one : devices)
        if (base::member(one, "id") == base::member(device, "id")) one["lastSeen"] = now;
    try {
        save_paired_devices(db, devices);
    } catch (const Failure&) {
        // A full disk must not lock phones out.
    }
}

std::string random_text(std::string_view alphabet, std::size_t length) {
    const std::size_t unbiased_limit = 256 / alphabet.size() * alphabet.size();
    std::string text;
    while (text.size() < length) {
        for (const char byte : base::random_bytes(length)) {
            const auto number = static_cast<unsigned char>(byte);
            if (number < unbiased_limit && text.size() < length) text += alphabet[number % alphabet.size()];
        }
    }
    return text;
}

}  // namespace phone
