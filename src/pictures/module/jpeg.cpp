#include "pictures/module/jpeg.h"

#include <cstdlib>

#include "base/failure.h"
#include "pictures/module/source.h"

namespace pictures {

namespace {

// A small file can request thousands of passes over a huge picture.
constexpr int max_scans = 200;
constexpr long max_memory = 512 << 20;

class JpegSource : public Source {
  public:
    explicit JpegSource(std::string_view file) {
        install_error_handlers(errors_);
        jpeg_.err = &errors_;
        jpeg_create_decompress(&jpeg_);
        jpeg_.mem->max_memory_to_use = max_memory;
        try {
            read_header(file);
        } catch (...) {
            jpeg_destroy_decompress(&jpeg_);
            throw;
        }
    }
    ~JpegSource() override { jpeg_destroy_decompress(&jpeg_); }

    void start(const Options& options) override {
        progress_.progress_monitor = [](j_common_ptr common) {
            const auto* const jpeg = reinterpret_cast<j_decompress_ptr>(common);
            if (jpeg->input_scan_number > max_scans) throw Failure{"Too many scans"};
        };
        jpeg_.progress = &progress_;
        const bool is_cmyk = jpeg_.jpeg_color_space == JCS_CMYK || jpeg_.jpeg_color_space == JCS_YCCK;
        const bool has_grey = jpeg_.jpeg_color_space == JCS_YCbCr || jpeg_.jpeg_color_space == JCS_GRAYSCALE;
        if (options.grey && has_grey) channels = 1;
        jpeg_.out_color_space = is_cmyk ? JCS_CMYK : channels == 1 ? JCS_GRAYSCALE : JCS_RGB;
        while (jpeg_.scale_denom < 8 && options.scale * 4 * jpeg_.scale_denom <= 1)
            jpeg_.scale_denom *= 2;
        jpeg_start_decompress(&jpeg_);
        size = {static_cast<int>(jpeg_.output_width), static_cast<int>(jpeg_.output_height)};
        row_.resize(std::size_t(size.width) * 4);
    }

    const Byte* next_row() override {
        Byte* row = row_.data();
        jpeg_read_scanlines(&jpeg_, &row, 1);
        if (jpeg_.out_color_space == JCS_CMYK) convert_cmyk_to_rgb();
        return row;
    }

  private:
    void read_header(std::string_view file) {
        jpeg_mem_src(&jpeg_, reinterpret_cast<const Byte*>(file.data()), file.size());
        jpeg_save_markers(&jpeg_, JPEG_APP0 + 1, 0xFFFF);
        jpeg_save_markers(&jpeg_, JPEG_APP0 + 2, 0xFFFF);
        jpeg_read_header(&jpeg_, TRUE);
        full_size = size = {static_cast<int>(jpeg_.image_width), static_cast<int>(jpeg_.image_height)};
        is_fully_buffered = jpeg_has_multiple_scans(&jpeg_);
        for (auto* marker = jpeg_.marker_list; marker && orientation == 1; marker = marker->next) {
            if (marker->marker == JPEG_APP0 + 1)
                orientation = parse_exif_orientation(
                    {reinterpret_cast<const char*>(marker->data), marker->data_length});
        }
        Byte* bytes = nullptr;
        unsigned length = 0;
        if (!jpeg_read_icc_profile(&jpeg_, &bytes, &length)) return;
        const std::unique_ptr<Byte, void (*)(void*)> owner{bytes, &std::free};
        profile.assign(reinterpret_cast<const char*>(bytes), length);
    }

    // Converts CMYK to RGB. Programs that write such files store the inks inverted.
    void convert_cmyk_to_rgb() {
        for (std::size_t i = 0; i < std::size_t(size.width); ++i) {
            const int black = row_[4 * i + 3];
            for (std::size_t ink = 0; ink < 3; ++ink)
                row_[3 * i + ink] = static_cast<Byte>(row_[4 * i + ink] * black / 255);
        }
    }

    jpeg_decompress_struct jpeg_{};
    jpeg_error_mgr errors_{};
    jpeg_progress_mgr progress_{};
    std::vector<Byte> row_;
};

}  // namespace

void install_error_handlers(jpeg_error_mgr& errors) {
    jpeg_std_error(&errors);
    errors.error_exit = [](j_common_ptr) { throw Failure{"Damaged JPEG"}; };
    errors.emit_message = [](j_common_ptr common, int) {
        if (common->err->msg_code == JWRN_JPEG_EOF) throw Failure{"Cut-off JPEG"};
    };
}

std::unique_ptr<Source> open_jpeg(std::string_view file) {
    return std::make_unique<JpegSource>(file);
}

}  // namespace pictures
