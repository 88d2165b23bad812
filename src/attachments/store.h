#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"

// Copies of the files and folders that users attach to messages. Agents read the copies, never the originals.
namespace attachments {

struct StoredAttachment {
    bool is_folder = false;  // false for a ZIP file, though it is unpacked into a folder
    std::string name;        // original name
    std::filesystem::path path;
};
Json to_json(const StoredAttachment& attachment);

// Copies the files and folders into a folder of the profile, either all of them or none. Never replaces
// anything: if a name is taken, it gets a number.
std::vector<StoredAttachment> store_attachments(const std::filesystem::path& profile,
                                                const std::filesystem::path& folder,
                                                const std::vector<std::filesystem::path>& sources);

// Removes what store_attachments() has stored, for callers whose own work failed afterwards.
void remove_attachments(const std::vector<StoredAttachment>& stored) noexcept;

// Moves a file or folder into `folder` under a name that is free there. Returns its new path.
std::filesystem::path move_into(const std::filesystem::path& folder, const std::filesystem::path& item);

// Returns the folder with copies of the conversation's attached files. Fails if the id is not a valid folder
// name.
std::filesystem::path conversation_folder(const std::filesystem::path& profile,
                                          std::string_view conversation);

// Returns the path of `name` in the folder, or the first free one of "stem (2).ext", "stem (3).ext" …
std::filesystem::path free_path(const std::filesystem::path& folder, const std::filesystem::path& name);

}  // namespace attachments
