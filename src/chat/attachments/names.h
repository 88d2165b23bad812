#pragma once

#include <string>
#include <string_view>

#include "base/text.h"

namespace attachments {

// The name of one file or folder as it is stored. Lists of names go to agents line by line: a line feed in
// one could forge another.
inline std::string clean_name(std::string_view name) {
    std::string clean;
    while (!name.empty()) {
        const char32_t c = base::next_character(name);
        base::append_character(clean, base::is_control(c) ? U'_' : c);
    }
    return clean;
}

}  // namespace attachments
