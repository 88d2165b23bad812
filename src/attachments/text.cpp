#include "attachments/text.h"

#include <algorithm>
#include <array>
#include <unicode/ucnv.h>

#include "attachments/documents/documents.h"
#include "attachments/file_types.h"
#include "base/failure.h"
#include "base/files.h"
#include "base/text.h"
#include "base/utf16.h"
#include "net/charsets.h"
#include "platform/folders.h"

namespace attachments {

namespace {

constexpr std::size_t byte_order_mark_size = 3;

std::size_t max_utf8_bytes(std::size_t characters) {
    return 4 * characters;  // at most
}

std::array<std::string, 256> windows_1250_characters() {
    std::array<std::string, 256> characters;
    UErrorCode error = U_ZERO_ERROR;
    UConverter* const converter = ::ucnv_open("windows-1250", &error);
    if (U_FAILURE(error)) throw Failure{"This system cannot read Central European texts"};
    for (int byte = 0; byte < 256; ++byte) {
        const char source = static_cast<char>(byte);
        const char* next = &source;
        error = U_ZERO_ERROR;
        const UChar32 c = ::ucnv_getNextUChar(converter, &next, next + 1, &error);
        base::append_character(characters[static_cast<std::size_t>(byte)], static_cast<char32_t>(c));
    }
    ::ucnv_close(converter);
    return characters;
}

// Whether older texts in this language use windows-1252. As windows-1250, "Hélène" would become "Hélčne".
bool is_western(std::string_view language) {
    constexpr std::string_view all[] = {"ca", "da", "de", "en", "es", "fi", "fr", "ga",
                                        "is", "it", "nb", "nl", "nn", "pt", "sv"};
    return std::ranges::count(all, language) > 0;
}

std::string from_windows_1250(std::string_view bytes) {
    static const auto characters = windows_1250_characters();
    std::string text;
    text.reserve(bytes.size() + bytes.size() / 8);
    for (const char byte : bytes)
        text += characters[static_cast<unsigned char>(byte)];
    return text;
}

}  // namespace

std::string extract_text(const std::filesystem::path& path, std::size_t character_limit,
                         const std::filesystem::path& name, std::string_view language) {
    const std::string extension = extension_of(name.empty() ? path : name);
    if (is_spreadsheet(extension)) return extract_spreadsheet_text(path, character_limit);
    if (extension == "pdf" || extension == "docx" || extension == "htm" || extension == "html")
        return extract_document_text(path, character_limit, name, Encoding::any, language, PdfOrder::on_page);
    return decode_text(
        base::or_fail(
            "File not found",
            [&] { return base::read_file(path, max_utf8_bytes(character_limit) + byte_order_mark_size); }),
        language);
}

std::string extract_spreadsheet_text(const std::filesystem::path& path, std::size_t character_limit) {
    return base::or_fail("This spreadsheet cannot be opened",
                         [&] { return documents().spreadsheet_text(path, max_utf8_bytes(character_limit)); });
}

std::string decode_text(std::string bytes, std::string_view language) {
    const std::string_view all = bytes;
    if (all.starts_with("\xEF\xBB\xBF")) return base::valid_utf8(all.substr(3));
    if (all.starts_with("\xFF\xFE")) return base::from_utf16(all.substr(2));
    if (all.starts_with("\xFE\xFF")) return base::from_utf16(all.substr(2), true);
    if (all.substr(0, 4096).find('\0') != std::string_view::npos)
        throw Failure{"This is a binary file; only its name and size are available"};
    if (base::is_utf8(all)) return bytes;
    return is_western(language) ? net::decode_text(all, "windows-1252") : from_windows_1250(all);
}

std::string legacy_text_language(std::string_view interface_language) {
    if (interface_language != "en") return std::string{interface_language};
    for (const char* const name : {"LC_ALL", "LC_CTYPE", "LANG"}) {
        if (const auto locale = platform::environment(name))
            return locale->substr(0, locale->find_first_of("_.@"));
    }
    return {};
}

}  // namespace attachments
