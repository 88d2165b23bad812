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
constexpr std::size_t shortest_token = 32;
constexpr std::size_t longest_name = 60;
constexpr std::int64_t between_visits = 300;

void save_paired_devices(store::Connection& db, const Json& devices) {
    store::save_record(db, store::Table::settings, {{"id", row_id}, {"devices", devices}});
}

// Returns an array, empty if the list is missing or damaged. Fails if the row can't be opened.
Json load_paired_devices(store::Connection& db) {
    const store::Record row = store::load_needed(db, store::Table::settings, row_id);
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
                       {"name", base::first_characters(name, longest_name)},
                       {"hash", base::sha256_hex(token)},
                       {"createdAt", now},
                       {"lastSeen", now}});
    save_paired_devices(db, devices);
    return token;
}

void remove_device(store::Connection& db, std::string_view id) {
    Json left = Json::array();
    for (const Json& device : load_paired_devices(db))
        if (!base::is_text(device, "id", id)) left.push_back(device);
    save_paired_devices(db, left);
}

std::optional<Json> find_device_by_token(store::Connection& db, std::string_view token) {
    if (token.size() < shortest_token) return std::nullopt;
    const std::string digest = base::sha256_hex(token);
    for (const Json& device : load_paired_devices(db))
        if (base::is_text(device, "hash", digest)) return device;
    return std::nullopt;
}

std::optional<Json> find_device(store::Connection& db, std::string_view authorization) {
    constexpr std::string_view kind = "Bearer ";
    if (!authorization.starts_with(kind)) return std::nullopt;
    return find_device_by_token(db, authorization.substr(kind.size()));
}

void touch_device_last_seen(store::Connection& db, const Json& device) {
    const std::int64_t now = base::now_seconds();
    const std::int64_t before = base::integer(device, "lastSeen", -1);
    if (before >= 0 && now - before <= between_visits) return;
    Json devices = load_paired_devices(db);
    for (Json& one : devices)
        if (base::member(one, "id") == base::member(device, "id")) one["lastSeen"] = now;
    try {
        save_paired_devices(db, devices);
    } catch (const Failure&) {
        // A full disk must not lock phones out.
    }
}

std::string random_text(std::string_view letters, std::size_t length) {
    const std::size_t fair = 256 / letters.size() * letters.size();
    std::string text;
    while (text.size() < length) {
        for (const char byte : base::random_bytes(length)) {
            const auto number = static_cast<unsigned char>(byte);
            if (number < fair && text.size() < length) text += letters[number % letters.size()];
        }
    }
    return text;
}

}  // namespace phone
