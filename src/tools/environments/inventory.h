#pragma once

#include <string>
#include <string_view>

#include "base/json.h"

// What a person has set up for their agent programs elsewhere: instructions, skills, plugins, settings.
namespace environments {

// Whether accounts of this method have a program whose set-up is known here.
bool is_known(const Json& account);

// Names what the folder of an agent program holds and opens none of it.
Json list_profile(std::string_view method, const std::string& folder, bool confirmed);

// Reads one item of that list: the text of instructions and skills, of anything else only which settings it
// knows.
Json preview_item(std::string_view method, const std::string& folder, const std::string& item,
                  bool confirmed);

}  // namespace environments
