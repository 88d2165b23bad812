#pragma once

#include <filesystem>
#include <string>

#include "platform/desktop.h"

// Opens and shows files that are mentioned in a chat, using the desktop's own programs.
namespace chat {

// Whether the desktop could start a program when it opens the file.
bool may_start_program(const std::filesystem::path& file);

// Opens a file or folder or, with `containing_folder`, the folder that contains the file. Never starts a
// program, because the path may come from anybody who wrote in the chat.
void open_local(platform::Desktop& desktop, const std::string& path, bool containing_folder);

void reveal_file(platform::Desktop& desktop, const std::string& path);

// Fails unless the file is among the profile's attachments.
void reveal_attachment(platform::Desktop& desktop, const std::filesystem::path& profile_folder,
                       const std::string& path);

}  // namespace chat
