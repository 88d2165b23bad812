#pragma once

#include <fmt/core.h>
#include <functional>
#include <string>
#include <string_view>

#include "base/accents.h"
#include "base/text.h"

namespace attachments {

// The name of one file or folder as it is stored. Lists of names go to agents line by line: a line feed in
// one could forge another. And agents may write a backslash between folders, and accents in their own way.
// Names from other systems can be longer than this one allows: they keep their beginning and their kind, and
// stay different from each other.
inline std::string clean_name(std::string_view name) {
    constexpr std::size_t longest = 255;
    const std::string_view whole = name;
    const std::string joined = base::join_accents(name);
    name = joined;
    std::string clean;
    while (!name.empty()) {
        const char32_t c = base::next_character(name);
        base::append_character(clean, base::is_control(c) || c == U'\\' ? U'_' : c);
    }
    if (clean.size() <= longest) return clean;
    const std::size_t dot = clean.rfind('.');
    const std::string kind = dot != std::string::npos && clean.size() - dot <= 16 ? clean.substr(dot) : "";
    const std::string mark = fmt::format("~{:08x}", std::hash<std::string_view>{}(whole)&0xFFFFFFFF);
    std::size_t kept = longest - mark.size() - kind.size();
    while (kept > 0 && (clean[kept] & 0xC0) == 0x80)  // within a character
        --kept;
    return clean.substr(0, kept) + mark + kind;
}

// As in "C:/x". A file may well be named "1: Plan.txt".
inline bool has_drive(std::string_view path) {
    return path.size() > 2 && path[1] == ':' && (path[2] == '\\' || path[2] == '/');
}

}  // namespace attachments
