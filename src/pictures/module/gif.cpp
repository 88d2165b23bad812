#include <algorithm>
#include <cstring>
#include <gif_lib.h>

#include "base/failure.h"
#include "pictures/module/source.h"

namespace pictures {

namespace {

// Reads the first frame, on a canvas of the picture's size.
class GifSource : public DecodedSource {
  public:
    explicit GifSource(std::string_view file) : rest_(file) {
        int error = 0;
        const auto read = [](GifFileType* gif, GifByteType* bytes, int count) {
            auto& rest = *static_cast<std::string_view*>(gif->UserData);
            const std::size_t length = std::min(rest.size(), static_cast<std::size_t>(count));
            std::memcpy(bytes, rest.data(), length);
            rest.remove_prefix(length);
            return static_cast<int>(length);
        };
        gif_.reset(DGifOpen(&rest_, read, &error));
        if (!gif_) throw Failure{"Damaged GIF"};
        full_size = size = {gif_->SWidth, gif_->SHeight};
        is_fully_buffered = true;
    }

    void start(const Options&) override {
        pixels.resize(row_bytes() * std::size_t(size.height));
        find_frame(gif_.get());
        read_frame(gif_.get());
    }

  private:
    struct Close {
        void operator()(GifFileType* gif) const { DGifCloseFile(gif, nullptr); }
    };

    static void check(int outcome) {
        if (outcome == GIF_ERROR) throw Failure{"Damaged GIF"};
    }

    static void find_frame(GifFileType* gif) {
        for (;;) {
            GifRecordType type = UNDEFINED_RECORD_TYPE;
            check(DGifGetRecordType(gif, &type));
            if (type == IMAGE_DESC_RECORD_TYPE) return check(DGifGetImageDesc(gif));
            if (type != EXTENSION_RECORD_TYPE) throw Failure{"Empty GIF"};
            int code = 0;
            GifByteType* extension = nullptr;
            check(DGifGetExtension(gif, &code, &extension));
            while (extension)
                check(DGifGetExtensionNext(gif, &extension));
        }
    }

    void read_frame(GifFileType* gif) {
        const GifImageDesc& frame = gif->Image;
        const ColorMapObject* const colors = frame.ColorMap ? frame.ColorMap : gif->SColorMap;
        if (!colors || frame.Width <= 0) throw Failure{"Damaged GIF"};
        std::vector<GifPixelType> row(static_cast<std::size_t>(frame.Width));
        constexpr std::pair<int, int> passes[] = {{0, 8}, {4, 8}, {2, 4}, {1, 2}};
        for (const auto& [first, step] : passes) {
            for (int y = frame.Interlace ? first : 0; y < frame.Height; y += frame.Interlace ? step : 1) {
                check(DGifGetLine(gif, row.data(), frame.Width));
                paint(row, *colors, frame.Left, frame.Top + y);
            }
            if (!frame.Interlace) return;
        }
    }

    void paint(const std::vector<GifPixelType>& row, const ColorMapObject& colors, int left, int y) {
        if (y < 0 || y >= size.height) return;
        for (int i = 0; i < static_cast<int>(row.size()); ++i) {
            const int x = left + i;
            const int index = row[static_cast<std::size_t>(i)];
            if (x < 0 || x >= size.width || index >= colors.ColorCount) continue;
            const GifColorType& color = colors.Colors[index];
            Byte* const pixel =
                pixels.data() + (std::size_t(y) * std::size_t(size.width) + std::size_t(x)) * 3;
            pixel[0] = color.Red;
            pixel[1] = color.Green;
            pixel[2] = color.Blue;
        }
    }

    std::string_view rest_;
    std::unique_ptr<GifFileType, Close> gif_;
};

}  // namespace

std::unique_ptr<Source> open_gif(std::string_view file) {
    return std::make_unique<GifSource>(file);
}

}  // namespace pictures
