#pragma once

#include <fmt/core.h>
#include <functional>
#include <string>
#include <string_view>

#include "base/accents.h"
#include "base/text.h"

namespace attachments {

// Returns the name under which a file or folder is stored. Replaces control characters, since agents read
// lists of names line by line and a line feed could forge an entry. Replaces backslashes, which agents may
// write between folders, and composes accents, which they may write differently. A name that is too long for
// this system keeps its beginning and its extension, and gets a hash so that it stays unique.
inline std::string sanitize_file_name(std::string_view name) {
    constexpr std::size_t max_bytes = 255;
    const std::string_view whole = name;
    const std::string joined = base::compose_accents(name);
    name = joined;
    std::string clean;
    while (!name.empty()) {
        const char32_t c = base::next_character(name);
        base::append_character(clean, base::is_control(c) || c == U'\\' ? U'_' : c);
    }
    if (clean.size() <= max_bytes) return clean;
    const std::size_t dot = clean.rfind('.');
    const std::string extension =
        dot != std::string::npos && clean.size() - dot <= 16 ? clean.substr(dot) : "";
    const std::string hash_suffix = fmt::format("~{:08x}", std::hash<std::string_view>{}(whole)&0xFFFFFFFF);
    std::size_t kept = max_bytes - hash_suffix.size() - extension.size();
    while (kept > 0 && (clean[kept] & 0xC0) == 0x80)  // within a character
        --kept;
    return clean.substr(0, kept) + hash_suffix + extension;
}

// Whether the path begins with a drive, as in "C:/x". A colon alone isn't enough: it may be part of a file's
// name.
inline bool has_drive(std::string_view path) {
    return path.size() > 2 && path[1] == ':' && (path[2] == '\\' || path[2] == '/');
}

}  // namespace attachments
