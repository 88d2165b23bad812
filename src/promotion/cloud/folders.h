#pragma once

#include <optional>
#include <string>

#include "promotion/media_store.h"

// Photos and videos in the person's Google Drive, OneDrive or Dropbox. Agents see the folder that was chosen
// there, and nothing above or beside it.
namespace cloud {

// One page: {folder, items: [{id, name, folder, bytes}], cursor}. Without a folder the chosen one.
Json list_folder(const promotion::Library& library, const Json& account,
                 const std::optional<std::string>& folder, const std::optional<std::string>& cursor);

// The same from the top of all that the account has, for the person who chooses a folder.
Json browse(const promotion::Library& library, const Json& account, const std::optional<std::string>& folder,
            const std::optional<std::string>& cursor);
Json choose_folder(const promotion::Library& library, const Json& account, const std::string& folder);

// Fetches a file and copies it into the library of the account's project. The run that brings it is null for
// the person's own.
Json import_media(const promotion::Library& library, const Json& account, const std::string& item,
                  const Json& run = nullptr);

}  // namespace cloud
