#include "net/html/reader.h"

#include <algorithm>
#include <cstring>
#include <libxml/HTMLparser.h>
#include <memory>

#include "base/text.h"

namespace {

using Names = std::initializer_list<std::string_view>;

const Names void_elements = {"area",  "base", "br",   "col",    "embed", "hr", "img",
                             "input", "link", "meta", "source", "track", "wbr"};
const Names block_elements = {"p",       "div",     "li",     "h1",     "h2", "h3",    "h4",         "h5",
                              "h6",      "dt",      "dd",     "ul",     "ol", "title", "blockquote", "pre",
                              "section", "article", "header", "footer", "hr", "option"};
const Names hidden_elements = {"script", "style", "template", "noscript", "iframe", "object", "svg"};

// Characters for the numbers 0x80 to 0x9F. Web pages mean those of windows-1252, not of Unicode.
constexpr char32_t windows_1252_characters[] = {
    0x20AC, 0x81,   0x201A, 0x0192, 0x201E, 0x2026, 0x2020, 0x2021, 0x02C6, 0x2030, 0x0160,
    0x2039, 0x0152, 0x8D,   0x017D, 0x8F,   0x90,   0x2018, 0x2019, 0x201C, 0x201D, 0x2022,
    0x2013, 0x2014, 0x02DC, 0x2122, 0x0161, 0x203A, 0x0153, 0x9D,   0x017E, 0x0178};

bool is_among(std::string_view name, const Names& names) {
    return std::ranges::find(names, name) != names.end();
}

std::string_view view(const xmlChar* text) {
    return text ? reinterpret_cast<const char*>(text) : std::string_view{};
}

bool is_hidden(const xmlChar** attributes) {
    for (; attributes && attributes[0]; attributes += 2) {
        if (view(attributes[0]) == "hidden") return true;
        if (view(attributes[0]) != "style") continue;
        std::string style = base::ascii_lower(view(attributes[1]));
        std::erase_if(style, [](char c) { return std::strchr(" \t\r\n", c); });
        if (style.find("display:none") != style.npos || style.find("visibility:hidden") != style.npos)
            return true;
    }
    return false;
}

// Collects the text from the events of libxml2, which adds missing end tags.
class TextExtractor {
  public:
    void begin(std::string_view name, const xmlChar** attributes) {
        if (hidden_ == 0) begin_visible(name);
        if (is_among(name, void_elements)) return;
        // Many pages hide <html> or <body> until a script shows them, so these two don't count.
        const bool hides = name != "html" && name != "body" && is_hidden(attributes);
        if (hidden_ > 0 || hides || is_among(name, hidden_elements)) ++hidden_;
    }

    void end(std::string_view name) {
        if (is_among(name, void_elements)) return;
        if (hidden_ > 0) {
            --hidden_;
            return;
        }
        if (name == "tr" || name == "table") end_row();
        if (name == "pre") --preformatted_;
        if (is_among(name, block_elements)) end_line();
    }

    void add(std::string_view piece) {
        if (hidden_ > 0) return;
        for (const char c : piece) {
            if (preformatted_ > 0 && c == '\n') {
                ++lines_;
            } else if (preformatted_ > 0 || !std::strchr(" \t\r\n\f", c)) {
                write_gap();
                text_ += c;
            } else {
                has_space_ = true;
            }
        }
    }

    std::string extracted_text() const {
        std::string text;
        text.reserve(text_.size());
        for (std::string_view rest = text_; !rest.empty();) {
            const std::size_t plain = std::min(rest.find('\xC2'), rest.size());
            text += rest.substr(0, plain);
            rest.remove_prefix(plain);
            if (rest.empty()) break;
            const char32_t c = base::next_character(rest);
            const bool is_windows_1252 = c >= 0x80 && c < 0xA0;
            base::append_character(text, is_windows_1252 ? windows_1252_characters[c - 0x80]
                                         : c == 0xA0     ? ' '
                                                         : c);
        }
        return text;
    }

  private:
    void begin_visible(std::string_view name) {
        if (name == "br" && cells_ == 0) lines_ = std::max(lines_, std::min(lines_ + 1, 2));
        if (name == "tr" || name == "table") end_row();
        if (name == "td" || name == "th") begin_cell();
        if (is_among(name, block_elements)) end_line();
        if (name == "pre") ++preformatted_;
    }
    void end_line() {
        if (cells_ == 0) lines_ = std::max(lines_, 1);
    }
    void end_row() {
        cells_ = 0;
        end_line();
        is_new_row_ = is_first_cell_ = true;
    }
    // Keeps the cell in its row even if the previous cell contains line breaks.
    void begin_cell() {
        if (!is_first_cell_) {
            if (!is_new_row_) lines_ = 0;
            ++cells_;
        }
        is_first_cell_ = false;
    }
    void write_gap() {
        if (!text_.empty()) text_.append(static_cast<std::size_t>(lines_), '\n');
        text_.append(static_cast<std::size_t>(cells_), '\t');
        if (has_space_ && !text_.empty() && lines_ + cells_ == 0) text_ += ' ';
        lines_ = cells_ = 0;
        has_space_ = is_new_row_ = false;
    }

    std::string text_;
    // Whitespace to write before the next word.
    int lines_ = 0;
    int cells_ = 0;
    bool has_space_ = false;
    bool is_new_row_ = true;
    bool is_first_cell_ = true;
    int hidden_ = 0;        // open elements in the hidden part, 0 if visible
    int preformatted_ = 0;  // open <pre> elements, which keep their whitespace
};

std::string text_of(std::string_view page) {
    constexpr std::size_t max_chunk = 1 << 16;
    // Without HTML_PARSE_RECOVER, a script ends at the first "</p>" in one of its strings.
    // HTML_PARSE_IGNORE_ENC ignores the page's charset, because the text is decoded already.
    constexpr int options = HTML_PARSE_RECOVER | HTML_PARSE_NOERROR | HTML_PARSE_NOWARNING |
                            HTML_PARSE_NONET | HTML_PARSE_IGNORE_ENC;
    xmlSAXHandler handler{};
    handler.startElement = [](void* text, const xmlChar* name, const xmlChar** attributes) {
        static_cast<TextExtractor*>(text)->begin(view(name), attributes);
    };
    handler.endElement = [](void* text, const xmlChar* name) {
        static_cast<TextExtractor*>(text)->end(view(name));
    };
    handler.characters = [](void* text, const xmlChar* piece, int size) {
        static_cast<TextExtractor*>(text)->add(
            {reinterpret_cast<const char*>(piece), static_cast<std::size_t>(size)});
    };
    handler.ignorableWhitespace = handler.characters;
    TextExtractor text;
    const std::unique_ptr<htmlParserCtxt, decltype(&htmlFreeParserCtxt)> parser{
        htmlCreatePushParserCtxt(&handler, &text, nullptr, 0, nullptr, XML_CHAR_ENCODING_UTF8),
        htmlFreeParserCtxt};
    if (!parser) throw std::bad_alloc{};
    htmlCtxtUseOptions(parser.get(), options);
    for (; !page.empty(); page.remove_prefix(std::min(max_chunk, page.size())))
        htmlParseChunk(parser.get(), page.data(), static_cast<int>(std::min(max_chunk, page.size())), 0);
    htmlParseChunk(parser.get(), nullptr, 0, 1);
    return text.extracted_text();
}

}  // namespace

extern "C" const net::HtmlReader tavrel_html_reader{.text = text_of};
