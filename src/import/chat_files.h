#pragma once

#include <filesystem>

#include "store/profile.h"

namespace imports {

// Copies the pictures and files of a ChatGPT or Gemini export to the imported chats that refer to them,
// whichever part of the export contains them, and lists them with their messages. Skips files that were
// copied earlier. Returns {conversations, stored, already, missing, tooLarge, unreadable, bytes}.
Json import_chat_files(const store::Profile& profile, const std::filesystem::path& chosen);

}  // namespace imports
