#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "base/json.h"

// Previews of files that the user has chosen, before anything is sent. Pictures are returned as base64.
namespace attachments {

// Returns name, kind and size of each path, and for a folder how much of it would be attached; or why it
// can't be.
Json describe(const std::vector<std::string>& paths);

// Returns path and size of each file, and with `also_folders` of each folder, among the first 40 paths.
Json file_cards(const std::vector<std::string>& paths, bool also_folders = false);

// Return a preview of the picture, null if there is none.
Json svg_preview(const std::filesystem::path& path);
Json picture_preview(const std::filesystem::path& path, bool small = false);  // small: for lists

// Returns the file itself for the front end to convert. Null if the back end can convert it or if it is no
// picture.
Json picture_to_convert(const std::filesystem::path& path);

// Stores a picture from the clipboard, or one that the front end has converted, until it is attached. Returns
// its path, which ends with the name of the file that it was made of.
std::filesystem::path save_pasted_picture(const std::filesystem::path& profile, std::string_view media_type,
                                          std::string_view data, const std::filesystem::path& original = {});

// Like save_pasted_picture(), but for a text that is too long for a message.
std::filesystem::path save_pasted_text(const std::filesystem::path& profile, std::string_view text,
                                       const std::filesystem::path& name);

// Stores a file of the profile under the name that the user knows, until it is attached. Returns the new
// path.
std::filesystem::path save_named_copy(const std::filesystem::path& profile, const std::filesystem::path& file,
                                      const std::filesystem::path& name);

// Removes stored files that are older than a day, except those that `drafts` mentions: no other copy of them
// exists.
void remove_old_pasted_files(const std::filesystem::path& profile, std::string_view drafts);

}  // namespace attachments
