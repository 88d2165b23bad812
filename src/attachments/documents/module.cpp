#include "archives/module/archive.h"
#include "attachments/documents/documents.h"
#include "attachments/documents/spreadsheet.h"
#include "attachments/documents/unpack.h"

namespace {

constexpr std::size_t most_markup = 64 << 20;

}  // namespace

extern "C" const attachments::Documents tavrel_documents{
    .unpack_zip = attachments::unpack_zip,
    .spreadsheet_text = attachments::spreadsheet_text,
    .word_markup =
        [](std::string_view archive) {
            return archives::Archive{archive}.read("word/document.xml", most_markup);
        },
};
