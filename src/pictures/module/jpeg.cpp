#include "pictures/module/jpeg.h"

#include <algorithm>

#include "base/failure.h"
#include "pictures/module/source.h"

namespace pictures {

namespace {

// A small file can ask for thousands of passes over a huge picture.
constexpr int most_scans = 200;

class JpegSource : public Source {
  public:
    JpegSource(std::string_view file, int longest_side) : longest_side_(longest_side) {
        install_errors(errors_);
        jpeg_.err = &errors_;
        jpeg_create_decompress(&jpeg_);
        jpeg_.mem->max_memory_to_use = most_decoded_bytes;  // a progressive one is held whole
        try {
            start(file);
        } catch (...) {
            jpeg_destroy_decompress(&jpeg_);
            throw;
        }
    }
    ~JpegSource() override { jpeg_destroy_decompress(&jpeg_); }

    const Byte* next_row() override {
        Byte* row = row_.data();
        jpeg_read_scanlines(&jpeg_, &row, 1);
        if (jpeg_.out_color_space == JCS_CMYK) print_colours_to_rgb();
        return row;
    }

  private:
    void start(std::string_view file) {
        jpeg_mem_src(&jpeg_, reinterpret_cast<const Byte*>(file.data()), file.size());
        jpeg_save_markers(&jpeg_, JPEG_APP0 + 1, 0xFFFF);
        jpeg_read_header(&jpeg_, TRUE);
        set_size(static_cast<int>(jpeg_.image_width), static_cast<int>(jpeg_.image_height));
        for (auto* marker = jpeg_.marker_list; marker && orientation == 1; marker = marker->next)
            orientation = orientation_in({reinterpret_cast<const char*>(marker->data), marker->data_length});

        progress_.progress_monitor = [](j_common_ptr common) {
            const auto* const jpeg = reinterpret_cast<j_decompress_ptr>(common);
            if (jpeg->input_scan_number > most_scans) throw Failure{"Too many scans"};
        };
        jpeg_.progress = &progress_;
        const bool for_print = jpeg_.jpeg_color_space == JCS_CMYK || jpeg_.jpeg_color_space == JCS_YCCK;
        jpeg_.out_color_space = for_print ? JCS_CMYK : JCS_RGB;
        while (std::max(width, height) / int(2 * jpeg_.scale_denom) >= 2 * longest_side_ &&
               jpeg_.scale_denom < 8)
            jpeg_.scale_denom *= 2;
        jpeg_start_decompress(&jpeg_);
        width = static_cast<int>(jpeg_.output_width);
        height = static_cast<int>(jpeg_.output_height);
        row_.resize(std::size_t(width) * 4);
    }

    // Programs that write such files store the inks inverted.
    void print_colours_to_rgb() {
        for (std::size_t i = 0; i < std::size_t(width); ++i) {
            const int black = row_[4 * i + 3];
            for (std::size_t ink = 0; ink < 3; ++ink)
                row_[3 * i + ink] = static_cast<Byte>(row_[4 * i + ink] * black / 255);
        }
    }

    int longest_side_;
    jpeg_decompress_struct jpeg_{};
    jpeg_error_mgr errors_{};
    jpeg_progress_mgr progress_{};
    std::vector<Byte> row_;
};

}  // namespace

void install_errors(jpeg_error_mgr& errors) {
    jpeg_std_error(&errors);
    errors.error_exit = [](j_common_ptr) { throw Failure{"Damaged JPEG"}; };
    errors.emit_message = [](j_common_ptr common, int) {
        if (common->err->msg_code == JWRN_JPEG_EOF) throw Failure{"Cut-off JPEG"};
    };
}

std::unique_ptr<Source> open_jpeg(std::string_view file, int longest_side) {
    return std::make_unique<JpegSource>(file, longest_side);
}

}  // namespace pictures
