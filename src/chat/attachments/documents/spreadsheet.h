#pragma once

#include <filesystem>
#include <string>

#include "chat/attachments/documents/archive.h"

namespace attachments {

// Each reads one format and fails when the file is of another.
std::string read_xls(const std::filesystem::path& path);  // workbooks before 2007
std::string read_xlsx(const Archive& archive);
std::string read_xlsb(const Archive& archive);
std::string read_ods(const Archive& archive);

// Takes the format that the file's name tells; when it tells none, the first that fits.
std::string spreadsheet_text(const std::filesystem::path& path);

}  // namespace attachments
