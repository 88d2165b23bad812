#pragma once

#include <filesystem>

#include "store/profile.h"

namespace imports {

// Copies the pictures and files of an export of ChatGPT or Gemini to the chats that came from there,
// whichever of its parts they came in, and lists them with their messages. What is there already is not
// copied again. Gives {conversations, stored, already, missing, tooLarge, bytes}.
Json import_chat_files(const store::Profile& profile, const std::filesystem::path& chosen);

}  // namespace imports
