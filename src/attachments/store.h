#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"

// The copies of what people attach to their messages: agents read these, never the person's own files.
namespace attachments {

struct StoredAttachment {
    bool is_folder = false;  // a ZIP is none, though it is unpacked into a folder
    std::string name;        // as the person knows it
    std::filesystem::path path;
};
Json to_json(const StoredAttachment& attachment);

// Copies the files and folders into a folder of the profile, all of them or none. Nothing that is there
// already is touched: a taken name gets a number.
std::vector<StoredAttachment> store_attachments(const std::filesystem::path& profile,
                                                const std::filesystem::path& folder,
                                                const std::vector<std::filesystem::path>& sources);

// Takes back what a call has stored, for callers whose own work failed afterwards.
void remove_attachments(const std::vector<StoredAttachment>& stored) noexcept;

// Moves a file or folder into this one, under a name that is free there. Gives its new path.
std::filesystem::path move_into(const std::filesystem::path& folder, const std::filesystem::path& item);

// Where a conversation's copies lie, side by side. Fails for an id that names no folder.
std::filesystem::path conversation_folder(const std::filesystem::path& profile,
                                          std::string_view conversation);

// `name` in the folder, or the first of "stem (2).ext", "stem (3).ext" … that is free.
std::filesystem::path free_path(const std::filesystem::path& folder, const std::filesystem::path& name);

}  // namespace attachments
