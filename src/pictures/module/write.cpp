#include <cstdlib>

#include "pictures/module/functions.h"
#include "pictures/module/jpeg.h"

namespace pictures {

std::string write_jpeg(const Picture& picture, int quality) {
    jpeg_compress_struct jpeg{};
    jpeg_error_mgr errors{};
    Byte* buffer = nullptr;
    unsigned long length = 0;
    install_error_handlers(errors);
    jpeg.err = &errors;
    jpeg_create_compress(&jpeg);
    const std::unique_ptr<jpeg_compress_struct, void (*)(j_compress_ptr)> owner{&jpeg,
                                                                                &jpeg_destroy_compress};
    jpeg_mem_dest(&jpeg, &buffer, &length);
    jpeg.image_width = static_cast<JDIMENSION>(picture.size.width);
    jpeg.image_height = static_cast<JDIMENSION>(picture.size.height);
    jpeg.input_components = picture.channels;
    jpeg.in_color_space = JCS_RGB;
    jpeg_set_defaults(&jpeg);
    jpeg_set_quality(&jpeg, quality, TRUE);
    jpeg_start_compress(&jpeg, TRUE);
    for (int y = 0; y < picture.size.height; ++y) {
        auto* row = const_cast<Byte*>(picture.at(0, y));
        jpeg_write_scanlines(&jpeg, &row, 1);
    }
    jpeg_finish_compress(&jpeg);
    const std::unique_ptr<Byte, void (*)(void*)> bytes{buffer, &std::free};
    return {reinterpret_cast<const char*>(buffer), length};
}

}  // namespace pictures

extern "C" const pictures::Functions tavrel_pictures{pictures::read, pictures::write_jpeg};
