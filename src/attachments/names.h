#pragma once

#include <string>
#include <string_view>

#include "base/text.h"

namespace attachments {

// The name of one file or folder as it is stored. Lists of names go to agents line by line: a line feed in
// one could forge another. And agents may write a backslash between folders.
inline std::string clean_name(std::string_view name) {
    std::string clean;
    while (!name.empty()) {
        const char32_t c = base::next_character(name);
        base::append_character(clean, base::is_control(c) || c == U'\\' ? U'_' : c);
    }
    return clean;
}

// As in "C:/x". A file may well be named "1: Plan.txt".
inline bool has_drive(std::string_view path) {
    return path.size() > 2 && path[1] == ':' && (path[2] == '\\' || path[2] == '/');
}

}  // namespace attachments
