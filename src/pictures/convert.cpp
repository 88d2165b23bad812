#include "pictures/convert.h"

#include <semaphore>

#include "pictures/module/module.h"
#include "platform/module.h"

namespace pictures {

std::optional<std::string> convert_to_jpeg(const std::filesystem::path& path, int longest_side) {
    static const auto convert =
        *static_cast<const ConvertPicture*>(platform::open_module("tavrel-pictures.so", module_symbol));
    // Each may take hundreds of megabytes, and a page asks for twenty at once.
    static std::counting_semaphore<> places{2};
    places.acquire();
    auto jpeg = convert(path, longest_side);  // never throws
    places.release();
    return jpeg;
}

}  // namespace pictures
