#include "base/failure.h"
#include "base/files.h"
#include "pictures/module/jpeg.h"
#include "pictures/module/module.h"
#include "pictures/module/shrink.h"

namespace pictures {

namespace {

constexpr int quality = 85;
constexpr std::size_t largest_file = 512 << 20;

std::unique_ptr<Source> open_picture(std::string_view file, int longest_side) {
    if (file.starts_with("\xFF\xD8\xFF")) return open_jpeg(file, longest_side);
    if (file.starts_with("\x89PNG\r\n\x1A\n")) return open_png(file);
    if (file.starts_with("GIF87a") || file.starts_with("GIF89a")) return open_gif(file);
    if (file.starts_with("RIFF") && file.substr(0, 12).ends_with("WEBP")) return open_webp(file);
    throw Failure{"Unknown kind of picture"};
}

std::string write_jpeg(const Picture& picture) {
    jpeg_compress_struct jpeg{};
    jpeg_error_mgr errors{};
    Byte* buffer = nullptr;
    unsigned long length = 0;
    install_errors(errors);
    jpeg.err = &errors;
    jpeg_create_compress(&jpeg);
    const std::unique_ptr<jpeg_compress_struct, void (*)(j_compress_ptr)> owner{&jpeg,
                                                                                &jpeg_destroy_compress};
    jpeg_mem_dest(&jpeg, &buffer, &length);
    jpeg.image_width = static_cast<JDIMENSION>(picture.width);
    jpeg.image_height = static_cast<JDIMENSION>(picture.height);
    jpeg.input_components = 3;
    jpeg.in_color_space = JCS_RGB;
    jpeg_set_defaults(&jpeg);
    jpeg_set_quality(&jpeg, quality, TRUE);
    jpeg_start_compress(&jpeg, TRUE);
    for (std::size_t y = 0; y < std::size_t(picture.height); ++y) {
        auto* row = const_cast<Byte*>(picture.pixels.data()) + y * std::size_t(picture.width) * 3;
        jpeg_write_scanlines(&jpeg, &row, 1);
    }
    jpeg_finish_compress(&jpeg);
    const std::unique_ptr<Byte, void (*)(void*)> bytes{buffer, &std::free};
    return {reinterpret_cast<const char*>(buffer), length};
}

std::optional<std::string> convert(const std::filesystem::path& path, int longest_side) {
    try {
        const std::string file = base::read_file(path, largest_file);
        const std::unique_ptr<Source> source = open_picture(file, longest_side);
        return write_jpeg(upright(shrink(*source, longest_side), source->orientation));
    } catch (const std::exception&) {
        return std::nullopt;
    }
}

}  // namespace

}  // namespace pictures

extern "C" const pictures::ConvertPicture tavrel_convert_picture = pictures::convert;
