#include "attachments/pdf_text.h"

#include "base/failure.h"
#include "platform/child.h"
#include "platform/folders.h"

namespace attachments {

std::string pdf_to_text(std::string_view bytes, std::size_t max_characters, PdfOrder order) {
    // A character has at most four bytes.
    const platform::Limits limits{.timeout = std::chrono::minutes{2}, .output = 4 * max_characters};
    const auto reader = platform::executable_path().parent_path() / "tavrel-pdf-text";
    std::vector<std::string> arguments{reader, std::to_string(max_characters)};
    if (order == PdfOrder::written) arguments.emplace_back("written");
    const platform::Outcome outcome =
        platform::run_program({.arguments = std::move(arguments)}, bytes, limits);
    if (outcome.end_reason != platform::Outcome::exited || outcome.status > 1) throw Failure{parser_failed};
    if (outcome.status == 1) throw Failure{"This PDF has no readable text (a scan needs OCR first)"};
    return outcome.output;
}

}  // namespace attachments
