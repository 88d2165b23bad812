#pragma once

#include <optional>
#include <string_view>

#include "store/connection.h"

// Paired phones, stored in the settings row "mobile-devices". Only hashes of their tokens are stored.
namespace phone {

// Returns the phones for display: {createdAt, id, lastSeen, name} each.
Json list_paired_device_views(store::Connection& db);

// Adds a phone and returns its token, which is not stored.
std::string add_device(store::Connection& db, std::string_view name);
void remove_device(store::Connection& db, std::string_view id);

std::optional<Json> find_device_by_token(store::Connection& db, std::string_view token);
std::optional<Json> find_device(store::Connection& db, std::string_view authorization);  // "Bearer TOKEN"
void touch_device_last_seen(store::Connection& db, const Json& device);  // writes every 5 minutes at most

// Returns random text in which all of these letters are equally likely.
std::string random_text(std::string_view alphabet, std::size_t length);

}  // namespace phone
