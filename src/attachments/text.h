#pragma once

#include <cstddef>
#include <filesystem>
#include <string>
#include <string_view>

// Files as text for agents. What cannot be read fails with the sentence that they are told.
namespace attachments {

inline constexpr std::size_t any_length = std::size_t{1} << 40;

// Chooses the reader by the file's extension: spreadsheets, documents, or plain text. Whoever only wants a
// text of at most so many characters says so: a longer one is not read to its end, but cut off past them or
// refused. `name` tells the kind where the path is that of an open file, "/proc/self/fd/5".
std::string extract_text(const std::filesystem::path& path, std::size_t wanted = any_length,
                         const std::filesystem::path& name = {}, std::string_view language = {});

// Each sheet under its name, its cells separated by tabs.
std::string extract_spreadsheet_text(const std::filesystem::path& path, std::size_t wanted = any_length);

// How texts and web pages are read: as UTF-8, with U+FFFD for all that is none, and pages by their plainest
// tags; or as they were written, and pages as a person sees them.
enum class Encoding { utf8, any };

// How a PDF is read: as on the page, with the gaps that make a table of it; or as it was written, one column
// after the other.
enum class PdfOrder { on_page, written };

// PDF, Word, HTML and text files of at most 25 MB; their first 2,000,000 characters.
std::string extract_document_text(const std::filesystem::path& path, std::size_t wanted = any_length,
                                  const std::filesystem::path& name = {}, Encoding encoding = Encoding::utf8,
                                  std::string_view language = {}, PdfOrder order = PdfOrder::written);

// Plain text in whatever encoding it was written: older programs write letters as it is usual where the
// language is spoken.
std::string decode_text(std::string bytes, std::string_view language = {});

// In which the person's older programs wrote: an English window is used everywhere, and the system's locale
// tells where. What an agent program starts doesn't know that locale.
std::string language_of_texts(std::string_view window);

}  // namespace attachments
