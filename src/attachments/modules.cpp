#include <semaphore>

#include "attachments/documents/documents.h"
#include "attachments/picture.h"
#include "attachments/pictures/pictures.h"
#include "platform/module.h"

namespace attachments {

const Documents& documents() {
    static const auto& table =
        *static_cast<const Documents*>(platform::open_module("tavrel-documents.so", documents_symbol));
    return table;
}

std::optional<std::string> convert_to_jpeg(const std::filesystem::path& path, int longest_side) {
    static const auto convert =
        *static_cast<const ConvertPicture*>(platform::open_module("tavrel-pictures.so", pictures_symbol));
    // Each may take hundreds of megabytes, and a page asks for twenty at once.
    static std::counting_semaphore<> places{2};
    places.acquire();
    auto jpeg = convert(path, longest_side);  // never throws
    places.release();
    return jpeg;
}

}  // namespace attachments
