#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include "attachments/text.h"

namespace attachments {

inline constexpr const char* parser_failed =
    "The document parser could not read this file; the workspace was kept available";

// Returns the first characters of a PDF. A separate process reads it, so that a malicious file can't harm the
// app.
std::string pdf_to_text(std::string_view bytes, std::size_t max_characters, PdfOrder order);

}  // namespace attachments
