#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

namespace attachments {

// Functions of the module for archives and office files.
struct Documents {
    void (*unpack_zip)(const std::filesystem::path& archive, const std::filesystem::path& target);
    // Of the first 5,000 members.
    std::vector<std::string> (*member_names)(const std::filesystem::path& archive);
    // Fails if the text is longer than `max_bytes`.
    std::string (*spreadsheet_text)(const std::filesystem::path& path, std::size_t max_bytes);
    std::string (*word_markup)(std::string_view archive);  // the XML of a Word document's body
};
inline constexpr const char* documents_symbol = "tavrel_documents";

const Documents& documents();  // loads the module at the first call

}  // namespace attachments
