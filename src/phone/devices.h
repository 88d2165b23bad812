#pragma once

#include <optional>
#include <string_view>

#include "store/connection.h"

// The phones that may come in, in the settings row "mobile-devices". Of their tokens only digests are kept.
namespace phone {

// As the person sees them: {createdAt, id, lastSeen, name} each.
Json list_paired_device_views(store::Connection& db);

// Lets one in and gives its token, which is kept nowhere here.
std::string add_device(store::Connection& db, std::string_view name);
void remove_device(store::Connection& db, std::string_view id);

std::optional<Json> find_device_by_token(store::Connection& db, std::string_view token);
std::optional<Json> find_device(store::Connection& db, std::string_view authorization);  // "Bearer TOKEN"
void touch_device_last_seen(store::Connection& db, const Json& device);  // now and then is enough

// Letters drawn at random, each as likely as any other.
std::string random_text(std::string_view letters, std::size_t length);

}  // namespace phone
