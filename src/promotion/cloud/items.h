#pragma once

#include "promotion/cloud/storage.h"

namespace cloud {

const Storage& storage_of(const Json& account, const char* refusal = "Choose a cloud media account");

// {id, name, folder, bytes} of what a service says of a file or folder. Nothing for links to elsewhere, and
// for files that are no photos or videos.
std::optional<Json> read_item(const Storage& storage, const Json& raw);

}  // namespace cloud
