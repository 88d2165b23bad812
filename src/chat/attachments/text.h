#pragma once

#include <filesystem>
#include <string>
#include <string_view>

// Files as text for agents. What cannot be read fails with the sentence that they are told.
namespace attachments {

// Chooses the reader by the file's extension: spreadsheets, documents, or plain text.
std::string extract_text(const std::filesystem::path& path);

// Each sheet under its name, its cells separated by tabs.
std::string extract_spreadsheet_text(const std::filesystem::path& path);

// PDF, Word, HTML and text files of at most 25 MB; their first 2,000,000 characters.
std::string extract_document_text(const std::filesystem::path& path);

// Plain text in whatever encoding it was written.
std::string decode_text(std::string bytes);

}  // namespace attachments
