#include "net/charsets.h"

#include <algorithm>
#include <memory>
#include <optional>
#include <unicode/ucnv.h>

#include "base/text.h"

namespace net {

namespace {

// Charset labels that mean something else on the web than in ICU.
struct CharsetAliases {
    const char* charset;
    std::initializer_list<std::string_view> labels;
};
const CharsetAliases charset_aliases[] = {
    {"windows-1252",
     {"ansi_x3.4-1968", "ascii", "cp819", "csisolatin1", "ibm819", "iso-8859-1", "iso-ir-100", "iso8859-1",
      "iso88591", "iso_8859-1", "iso_8859-1:1987", "l1", "latin1", "us-ascii", "x-cp1252"}},
    {"windows-1254",
     {"csisolatin5", "iso-8859-9", "iso-ir-148", "iso8859-9", "iso88599", "iso_8859-9", "iso_8859-9:1989",
      "l5", "latin5", "x-cp1254"}},
    {"windows-874", {"dos-874", "iso-8859-11", "iso8859-11", "iso885911", "tis-620"}},
    {"gb18030",
     {"chinese", "csgb2312", "csiso58gb231280", "gb2312", "gb_2312", "gb_2312-80", "gbk", "iso-ir-58",
      "x-gbk"}},
    {"windows-949",
     {"cseuckr", "csksc56011987", "euc-kr", "iso-ir-149", "korean", "ks_c_5601-1987", "ks_c_5601-1989",
      "ksc5601", "ksc_5601"}},
    {"Big5-HKSCS", {"big5", "cn-big5", "csbig5", "x-x-big5"}},
    {"UTF-16LE", {"csunicode", "iso-10646-ucs-2", "ucs-2", "unicode", "unicodefeff", "utf-16"}},
    {"UTF-8", {"unicode-1-1-utf-8", "unicode11utf8", "unicode20utf8", "utf8", "x-unicode20utf8"}},
};

struct ConverterDeleter {
    void operator()(UConverter* converter) const { ::ucnv_close(converter); }
};
using Charset = std::unique_ptr<UConverter, ConverterDeleter>;

// Returns null for an unknown label.
Charset find_charset(std::string_view label) {
    std::string name = base::ascii_lower(base::trim(label));
    if (name.empty()) return nullptr;
    for (const CharsetAliases& aliases : charset_aliases) {
        if (std::ranges::count(aliases.labels, name) > 0) name = aliases.charset;
    }
    UErrorCode error = U_ZERO_ERROR;
    Charset charset{::ucnv_open(name.c_str(), &error)};
    return U_SUCCESS(error) ? std::move(charset) : nullptr;
}

std::string decode(std::string_view bytes, Charset charset) {
    if (!charset) return base::valid_utf8(bytes);
    // No character set makes more than three bytes of UTF-8 out of one.
    std::string text(3 * bytes.size() + 16, '\0');
    UErrorCode error = U_ZERO_ERROR;
    const int length =
        ::ucnv_toAlgorithmic(UCNV_UTF8, charset.get(), text.data(), static_cast<int>(text.size()),
                             bytes.data(), static_cast<int>(bytes.size()), &error);
    if (U_FAILURE(error)) return base::valid_utf8(bytes);
    text.resize(static_cast<std::size_t>(length));
    return text;
}

// Decodes text with a byte order mark, which takes precedence over any label. nullopt if there is no mark.
std::optional<std::string> decode_marked(std::string_view bytes) {
    constexpr std::pair<std::string_view, const char*> marks[] = {
        {"\xEF\xBB\xBF", "UTF-8"}, {"\xFF\xFE", "UTF-16LE"}, {"\xFE\xFF", "UTF-16BE"}};
    for (const auto& [mark, charset] : marks) {
        if (bytes.starts_with(mark)) return decode(bytes.substr(mark.size()), find_charset(charset));
    }
    return std::nullopt;
}

std::string decode_labelled(std::string_view bytes, Charset charset) {
    if (auto text = decode_marked(bytes)) return *text;
    return decode(bytes, std::move(charset));
}

constexpr std::string_view label_prefix = "charset=";

// Returns the text after the first "charset=", up to the next one.
std::string_view after_label(std::string_view lower_text) {
    const std::size_t start = lower_text.find(label_prefix);
    if (start == std::string_view::npos) return {};
    lower_text.remove_prefix(start + label_prefix.size());
    return lower_text.substr(0, lower_text.find(label_prefix));
}

std::string_view without_quotes(std::string_view text) {
    while (!text.empty() && (text.front() == '"' || text.front() == '\''))
        text.remove_prefix(1);
    return text;
}

std::string label_in_header(std::string_view content_type) {
    const std::string header = base::ascii_lower(content_type);
    const std::string_view rest = after_label(header);
    std::string_view label = without_quotes(base::trim(rest.substr(0, rest.find(';'))));
    while (!label.empty() && (label.back() == '"' || label.back() == '\''))
        label.remove_suffix(1);
    return std::string{label};
}

std::string label_in_page(std::string_view bytes) {
    const std::string beginning = base::ascii_lower(base::valid_utf8(bytes.substr(0, 4096)));
    const std::string_view rest = without_quotes(after_label(beginning));
    const auto end = std::ranges::find_if_not(rest, [](char c) {
        return (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9') || c == '-' || c == '_';
    });
    return {rest.begin(), end};
}

std::string label_in_declaration(std::string_view bytes) {
    if (bytes.starts_with("\xEF\xBB\xBF")) bytes.remove_prefix(3);
    const std::string beginning = base::ascii_lower(base::valid_utf8(bytes.substr(0, 200)));
    std::string_view declaration = base::trim_start(beginning);
    if (!declaration.starts_with("<?xml")) return {};
    declaration = declaration.substr(0, declaration.find("?>"));
    constexpr std::string_view name = "encoding=";
    const std::size_t start = declaration.find(name);
    if (start == std::string_view::npos) return {};
    const std::string_view label = without_quotes(declaration.substr(start + name.size()));
    return std::string{label.substr(0, label.find_first_of(" \"'?"))};
}

// Returns the header, or an empty string if it contains anything but printable ASCII and tabs.
std::string_view plain_header(std::string_view content_type) {
    const bool is_plain =
        std::ranges::all_of(content_type, [](char c) { return c == '\t' || (c >= ' ' && c <= '~'); });
    return is_plain ? content_type : std::string_view{};
}

}  // namespace

std::string decode_text(std::string_view bytes, std::string_view label) {
    if (Charset charset = find_charset(label)) return decode_labelled(bytes, std::move(charset));
    if (base::is_utf8(bytes)) return std::string{bytes};
    return decode_labelled(bytes, find_charset("windows-1250"));
}

std::string decode_page(std::string_view bytes, std::string_view content_type) {
    for (const std::string& label : {label_in_header(plain_header(content_type)), label_in_page(bytes)}) {
        if (Charset charset = find_charset(label)) return decode_labelled(bytes, std::move(charset));
    }
    return decode_text(bytes, {});
}

std::string decode_feed(std::string_view bytes, std::string_view content_type) {
    if (base::ascii_lower(plain_header(content_type)).find(label_prefix) == std::string::npos) {
        if (Charset charset = find_charset(label_in_declaration(bytes)))
            return decode_labelled(bytes, std::move(charset));
    }
    return decode_page(bytes, content_type);
}

}  // namespace net
