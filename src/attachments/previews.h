#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "base/json.h"

// What the page shows of the files that people choose, before anything is sent. Pictures go as base64.
namespace attachments {

// For each path its name, kind and size, and of a folder how much of it would come along; or why it cannot.
Json describe(const std::vector<std::string>& paths);

// Path and size of each file, and of folders when they are asked for, among the first 40 paths.
Json file_cards(const std::vector<std::string>& paths, bool also_folders = false);

// Both null when there is nothing to show.
Json svg_preview(const std::filesystem::path& path);
Json picture_preview(const std::filesystem::path& path, bool small = false);  // as large as in a list

// The file itself, for the page to convert; null when the program can do so or it is no picture.
Json picture_to_convert(const std::filesystem::path& path);

// Keeps a picture from the clipboard, or one that the page has converted, until it is attached. Gives its
// path, which ends with the name of the file that it was made of.
std::filesystem::path save_pasted(const std::filesystem::path& profile, std::string_view media_type,
                                  std::string_view data, const std::filesystem::path& made_of = {});

// The same for a text that is too long for a message.
std::filesystem::path save_pasted_text(const std::filesystem::path& profile, std::string_view text,
                                       const std::filesystem::path& name);

// Gives a file of the profile's own the name by which the person knows it, until it is attached.
std::filesystem::path keep_named(const std::filesystem::path& profile, const std::filesystem::path& file,
                                 const std::filesystem::path& name);

// Removes those that are older than a day, but for those that `drafts` names: it is all there is of them.
void remove_old_pasted(const std::filesystem::path& profile, std::string_view drafts);

}  // namespace attachments
