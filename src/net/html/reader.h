#pragma once

#include <string>
#include <string_view>

namespace net {

// Functions of the HTML module.
struct HtmlReader {
    std::string (*text)(std::string_view page);
};
inline constexpr const char* html_reader_symbol = "tavrel_html_reader";

}  // namespace net
