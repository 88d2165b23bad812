#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include "attachments/text.h"

namespace attachments {

inline constexpr const char* parser_failed =
    "The document parser could not read this file; the workspace was kept available";

// Its first characters, read by a program of its own, so that a hostile file harms nobody else.
std::string pdf_to_text(std::string_view bytes, std::size_t characters, PdfOrder order);

}  // namespace attachments
