// Reads a PDF from standard input and writes its text to standard output. The first argument is the maximum
// number of characters. With a second argument, the text is in the order in which it was written, otherwise
// as it appears on the page. Exits with 1 if the PDF can't be read.
#include <cstdlib>
#include <memory>
#include <poppler/cpp/poppler-document.h>
#include <poppler/cpp/poppler-global.h>
#include <poppler/cpp/poppler-page.h>

#include "platform/parser_sandbox/parser_sandbox.h"

int main(int count, char** arguments) {
    constexpr int unreadable = 1;
    if (count < 2) return parser_sandbox::failed;
    const auto order = count > 2 ? poppler::page::raw_order_layout : poppler::page::physical_layout;
    std::size_t remaining = std::strtoull(arguments[1], nullptr, 10);
    const std::string bytes = parser_sandbox::read_input();
    parser_sandbox::enter_sandbox();
    poppler::set_debug_error_function([](const std::string&, void*) {}, nullptr);
    const std::unique_ptr<poppler::document> document{
        poppler::document::load_from_raw_data(bytes.data(), static_cast<int>(bytes.size()))};
    if (!document || document->is_locked()) return unreadable;
    for (int number = 0; number < document->pages() && remaining > 0; ++number) {
        const std::unique_ptr<poppler::page> page{document->create_page(number)};
        if (!page) continue;
        poppler::ustring text = page->text({}, order);
        if (text.size() > remaining) text.resize(remaining);
        remaining -= text.size();
        const poppler::byte_array utf8 = text.to_utf8();
        parser_sandbox::write_output({utf8.data(), utf8.size()});
    }
}
