#include <algorithm>

#include "attachments/documents/documents.h"
#include "attachments/file_types.h"
#include "attachments/markup.h"
#include "attachments/pdf_text.h"
#include "attachments/text.h"
#include "base/failure.h"
#include "base/files.h"
#include "base/text.h"
#include "net/charsets.h"
#include "net/html.h"

namespace attachments {

namespace {

constexpr std::uintmax_t max_bytes = 25 << 20;
constexpr std::size_t max_characters = 2'000'000;
constexpr const char* cannot_read = "Cannot read the document";

std::string read_word(std::string_view bytes) {
    return base::or_fail("Not a valid Word document", [&] {
        const std::string body = documents().word_markup(bytes);
        if (!base::is_utf8(body)) throw Failure{"Invalid text"};
        return word_to_text(body);
    });
}

std::string read_document(const std::string& extension, const std::string& bytes, std::size_t character_limit,
                          Encoding encoding, std::string_view language, PdfOrder order) {
    const auto decoded = [&] {
        return encoding == Encoding::any ? decode_text(bytes, language) : base::valid_utf8(bytes);
    };
    if (extension == "pdf") return pdf_to_text(bytes, std::min(character_limit + 1, max_characters), order);
    if (extension == "docx") return read_word(bytes);
    if (extension == "html" || extension == "htm") {
        if (encoding == Encoding::utf8) return html_to_text(decoded());
        const bool declares_charset =
            base::ascii_lower(std::string_view{bytes}.substr(0, 4096)).find("charset=") != std::string::npos;
        return net::html_text(declares_charset && !base::is_utf8(bytes) ? net::decode_page(bytes, {})
                                                                        : decoded());
    }
    for (const std::string_view plain : {"txt", "md", "markdown", "csv", "json"})
        if (extension == plain) return decoded();
    throw Failure{"Supported documents: PDF, Word (.docx), text, Markdown, CSV, JSON and HTML"};
}

}  // namespace

std::string extract_document_text(const std::filesystem::path& path, std::size_t character_limit,
                                  const std::filesystem::path& name, Encoding encoding,
                                  std::string_view language, PdfOrder order) {
    if (base::or_fail(cannot_read, [&] { return std::filesystem::file_size(path); }) > max_bytes)
        throw Failure{"Documents can have at most 25 MB"};
    const std::string bytes = base::or_fail(cannot_read, [&] { return base::read_file(path, max_bytes); });
    std::string text;
    try {
        text = read_document(extension_of(name.empty() ? path : name), bytes, character_limit, encoding,
                             language, order);
    } catch (const Failure&) {
        throw;
    } catch (const std::exception&) {
        throw Failure{parser_failed};
    }
    text.resize(base::first_characters(text, max_characters).size());
    if (base::trim(text).empty()) throw Failure{"The document has no readable text"};
    return text;
}

}  // namespace attachments
