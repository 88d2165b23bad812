#include <cstring>
#include <png.h>

#include "base/failure.h"
#include "pictures/module/source.h"

namespace pictures {

namespace {

class PngSource : public DecodedSource {
  public:
    explicit PngSource(std::string_view file) : rest_(file) {
        const auto fail = [](png_structp, png_const_charp) { throw Failure{"Damaged PNG"}; };
        png_ =
            png_create_read_struct(PNG_LIBPNG_VER_STRING, nullptr, fail, [](png_structp, png_const_charp) {});
        info_ = png_ ? png_create_info_struct(png_) : nullptr;
        try {
            if (!info_) throw std::bad_alloc{};
            read_header();
        } catch (...) {
            png_destroy_read_struct(&png_, &info_, nullptr);
            throw;
        }
    }
    ~PngSource() override { png_destroy_read_struct(&png_, &info_, nullptr); }

    void start(const Options& options) override {
        channels = options.opacity ? 4 : 3;
        png_set_expand(png_);
        png_set_scale_16(png_);
        png_set_gray_to_rgb(png_);
        if (channels == 4)
            png_set_add_alpha(png_, 0xFF, PNG_FILLER_AFTER);
        else
            png_set_strip_alpha(png_);
        png_set_interlace_handling(png_);
        png_read_update_info(png_, info_);
        const std::size_t row = row_bytes();
        if (png_get_rowbytes(png_, info_) != row) throw Failure{"Unknown PNG"};
        pixels.resize(is_fully_buffered ? row * std::size_t(size.height) : row);
        if (!is_fully_buffered) return;
        std::vector<Byte*> rows;
        for (std::size_t i = 0; i < std::size_t(size.height); ++i)
            rows.push_back(pixels.data() + i * row);
        png_read_image(png_, rows.data());
    }

    const Byte* next_row() override {
        if (is_fully_buffered) return DecodedSource::next_row();
        png_read_row(png_, pixels.data(), nullptr);
        return pixels.data();
    }

  private:
    void read_header() {
        png_set_read_fn(png_, this, [](png_structp png, png_bytep bytes, std::size_t count) {
            std::string_view& rest = static_cast<PngSource*>(png_get_io_ptr(png))->rest_;
            if (count > rest.size()) png_error(png, "end");
            std::memcpy(bytes, rest.data(), count);
            rest.remove_prefix(count);
        });
        png_read_info(png_, info_);
        full_size = {static_cast<int>(png_get_image_width(png_, info_)),
                     static_cast<int>(png_get_image_height(png_, info_))};
        size = full_size;
        is_fully_buffered = png_get_interlace_type(png_, info_) != PNG_INTERLACE_NONE;
        read_orientation();
        read_profile();
    }

    void read_orientation() {
        png_bytep exif = nullptr;
        png_uint_32 length = 0;
        if (png_get_eXIf_1(png_, info_, &length, &exif) == 0) return;
        orientation = parse_exif_orientation({reinterpret_cast<const char*>(exif), length});
    }

    void read_profile() {
        png_charp name = nullptr;
        int compression = 0;
        png_bytep bytes = nullptr;
        png_uint_32 length = 0;
        if (png_get_iCCP(png_, info_, &name, &compression, &bytes, &length) == 0) return;
        profile.assign(reinterpret_cast<const char*>(bytes), length);
    }

    std::string_view rest_;
    png_structp png_ = nullptr;
    png_infop info_ = nullptr;
};

}  // namespace

std::unique_ptr<Source> open_png(std::string_view file) {
    return std::make_unique<PngSource>(file);
}

}  // namespace pictures
