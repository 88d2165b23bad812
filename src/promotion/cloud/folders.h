#pragma once

#include <optional>
#include <string>

#include "promotion/media_store.h"

// Photos and videos in the user's Google Drive, OneDrive or Dropbox. Agents see only the selected folder.
namespace cloud {

// Returns one page of a folder, by default the selected one: {folder, items: [{id, name, folder, bytes}],
// phonePhotos, cursor}. `phonePhotos` counts HEIC and AVIF files, which are not in the list.
Json list_folder(const promotion::WorkspaceAccess& workspace, const Json& account,
                 const std::optional<std::string>& folder, const std::optional<std::string>& cursor);

// Like list_folder(), but starts at the root of the account, so that the user can select a folder.
Json browse(const promotion::WorkspaceAccess& workspace, const Json& account,
            const std::optional<std::string>& folder, const std::optional<std::string>& cursor);
Json choose_folder(const promotion::WorkspaceAccess& workspace, const Json& account,
                   const std::string& folder);

// Imports a file into the library of the account's project. `run`: id of the run, or null for the user.
Json import_media(const promotion::WorkspaceAccess& workspace, const Json& account, const std::string& item,
                  const Json& run = nullptr);

}  // namespace cloud
