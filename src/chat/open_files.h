#pragma once

#include <filesystem>
#include <string>

#include "platform/desktop.h"

// Files that a chat names, opened and shown with the desktop's own programs.
namespace chat {

// Whether the desktop could start something when it opens the file.
bool could_run(const std::filesystem::path& file);

// Opens a file or folder, or the folder that holds the file. Never starts a program: whoever wrote the chat
// could have named it.
void open_local(platform::Desktop& desktop, const std::string& path, bool its_folder);

void reveal_file(platform::Desktop& desktop, const std::string& path);

// Only what lies among the profile's attachments.
void reveal_attachment(platform::Desktop& desktop, const std::filesystem::path& profile_folder,
                       const std::string& path);

}  // namespace chat
