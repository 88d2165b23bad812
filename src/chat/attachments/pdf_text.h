#pragma once

#include <cstddef>
#include <string>
#include <string_view>

namespace attachments {

inline constexpr std::size_t most_document_characters = 2'000'000;
inline constexpr const char* parser_failed =
    "The document parser could not read this file; the workspace was kept available";

// Read by a program of its own, so that a hostile file harms nobody else.
std::string pdf_to_text(std::string_view bytes);

}  // namespace attachments
