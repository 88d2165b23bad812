#pragma once

#include <string>
#include <string_view>

#include "base/json.h"

// Inventory of the user's own configuration of agent programs: instructions, skills, plugins and settings.
namespace environments {

// Whether the inventory supports the program of this account.
bool is_supported(const Json& account);

// Lists the contents of an agent program's folder without opening a file.
Json list_profile(std::string_view method, const std::string& folder, bool confirmed);

// Reads one item of that list. Returns the text of instructions and skills, and for other items only the
// names of known settings that occur in them.
Json preview_item(std::string_view method, const std::string& folder, const std::string& item,
                  bool confirmed);

}  // namespace environments
