#include "net/html.h"

#include "base/text.h"
#include "net/html/reader.h"
#include "platform/module.h"

namespace net {

std::string html_text(std::string_view page) {
    static const auto& reader =
        *static_cast<const HtmlReader*>(platform::load_module("tavrel-html.so", html_reader_symbol));
    return reader.text(base::is_utf8(page) ? page : std::string_view{base::valid_utf8(page)});
}

std::string decode_html_entities(std::string_view text) {
    if (text.find('&') == std::string_view::npos) return std::string{text};
    return html_text("<pre>" + base::replace_all(std::string{text}, "<", "&lt;"));
}

}  // namespace net
