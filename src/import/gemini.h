#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "import/staging.h"

namespace imports {

inline constexpr const char* gemini_html_message =
    "This export is in HTML. In Google Takeout choose JSON as the format of My Activity and export again";

// Reads the prompts to Gemini from "My Activity" in Google Takeout. Each day becomes a conversation.
void read_gemini_activity(const std::filesystem::path& path, const Consumer& consume);

std::string plain_text(std::string_view html);

}  // namespace imports
