#include "attachments/pdf_text.h"

#include "base/failure.h"
#include "platform/child.h"
#include "platform/folders.h"

namespace attachments {

std::string pdf_to_text(std::string_view bytes, std::size_t characters) {
    // A character has at most four bytes.
    const platform::Limits limits{.time = std::chrono::minutes{2}, .output = 4 * characters};
    const auto reader = platform::own_program().parent_path() / "tavrel-pdf-text";
    const platform::Outcome outcome =
        platform::run_program({.arguments = {reader, std::to_string(characters)}}, bytes, limits);
    if (outcome.ending != platform::Outcome::ended || outcome.status > 1) throw Failure{parser_failed};
    if (outcome.status == 1) throw Failure{"This PDF has no readable text (a scan needs OCR first)"};
    return outcome.output;
}

}  // namespace attachments
