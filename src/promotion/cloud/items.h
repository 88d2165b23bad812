#pragma once

#include "promotion/cloud/storage.h"

namespace cloud {

const Storage& storage_of(const Json& account, const char* error_message = "Choose a cloud media account");

// Returns {id, name, folder, bytes} of an item. Returns nullopt for links to other places, and for files that
// are not photos or videos.
std::optional<Json> read_item(const Storage& storage, const Json& raw);

}  // namespace cloud
