#pragma once

#include <filesystem>
#include <string>

#include "archives/module/archive.h"
#include "attachments/documents/sheet_text.h"

namespace attachments {

using archives::Archive;

// Each function reads one format and fails if the file has another.
void read_xls(const std::filesystem::path& path, WorkbookText& text);  // workbooks before 2007
void read_xlsx(const Archive& archive, WorkbookText& text);
void read_xlsb(const Archive& archive, WorkbookText& text);
void read_ods(const Archive& archive, WorkbookText& text);

// Chooses the format by the file's extension. If that is unknown, uses the first format that fits.
std::string spreadsheet_text(const std::filesystem::path& path, std::size_t max_bytes);

}  // namespace attachments
