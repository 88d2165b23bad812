#pragma once

#include <string_view>

namespace base {

struct Language {
    std::string_view code;
    std::string_view name;
};
inline constexpr Language languages[] = {
#include "base/languages.inc"
};

constexpr bool is_language(std::string_view code) {
    for (const Language& language : languages) {
        if (language.code == code) return true;
    }
    return false;
}

}  // namespace base
