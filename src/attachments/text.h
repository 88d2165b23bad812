#pragma once

#include <cstddef>
#include <filesystem>
#include <string>
#include <string_view>

// Reads files as text for agents. Failures carry a message for the agent.
namespace attachments {

inline constexpr std::size_t unlimited = std::size_t{1} << 40;

// Chooses the reader by the file's extension: spreadsheet, document or plain text. `character_limit` is the
// number of characters that the caller can use: a longer text isn't read to its end, but cut off beyond that
// or refused. `name` provides the extension if `path` is that of an open file, such as "/proc/self/fd/5".
std::string extract_text(const std::filesystem::path& path, std::size_t character_limit = unlimited,
                         const std::filesystem::path& name = {}, std::string_view language = {});

// Returns each sheet below its name, with cells separated by tabs.
std::string extract_spreadsheet_text(const std::filesystem::path& path,
                                     std::size_t character_limit = unlimited);

// How texts and web pages are decoded. utf8: as UTF-8, with U+FFFD for invalid bytes, and pages with
// html_to_text(). any: in their original encoding, and pages as a user sees them.
enum class Encoding { utf8, any };

// Order of a PDF's text. on_page: as on the page, with the gaps that form tables. written: as stored in the
// file, one column after the other.
enum class PdfOrder { on_page, written };

// Returns the first 2,000,000 characters of a PDF, Word, HTML or text file of at most 25 MB.
std::string extract_document_text(const std::filesystem::path& path, std::size_t character_limit = unlimited,
                                  const std::filesystem::path& name = {}, Encoding encoding = Encoding::utf8,
                                  std::string_view language = {}, PdfOrder order = PdfOrder::written);

// Decodes plain text. If it isn't Unicode, assumes the encoding that older programs use for the language.
std::string decode_text(std::string bytes, std::string_view language = {});

// Returns the language in which the user's older programs wrote. An English interface is used everywhere, so
// the system's locale decides then. Processes that an agent's program starts don't know that locale and get
// the result as an argument.
std::string legacy_text_language(std::string_view interface_language);

}  // namespace attachments
