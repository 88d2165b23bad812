#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace phone {

// Access to the front end's files, which are built into the program.
struct FrontEnd {
    std::vector<std::string_view> (*keys)();
    std::optional<std::string> (*find)(std::string_view key);
};

}  // namespace phone
