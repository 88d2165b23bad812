#include <webp/decode.h>
#include <webp/demux.h>

#include "base/failure.h"
#include "pictures/module/source.h"

namespace pictures {

namespace {

class WebpSource : public DecodedSource {
  public:
    explicit WebpSource(std::string_view file) {
        const WebPData data{reinterpret_cast<const Byte*>(file.data()), file.size()};
        const std::unique_ptr<WebPDemuxer, void (*)(WebPDemuxer*)> parts{WebPDemux(&data), &WebPDemuxDelete};
        WebPIterator frame{};
        if (!parts || !WebPDemuxGetFrame(parts.get(), 1, &frame)) throw Failure{"Damaged WebP"};
        first_ = frame.fragment;  // points into the file
        WebPDemuxReleaseIterator(&frame);
        orientation = parse_exif_orientation(chunk(parts.get(), "EXIF"));
        profile = chunk(parts.get(), "ICCP");
        if (!WebPGetInfo(first_.bytes, first_.size, &full_size.width, &full_size.height))
            throw Failure{"Damaged WebP"};
        size = full_size;
        is_fully_buffered = true;
    }

    void start(const Options& options) override {
        channels = options.opacity ? 4 : 3;
        pixels.resize(row_bytes() * std::size_t(size.height));
        const auto decode = channels == 4 ? WebPDecodeRGBAInto : WebPDecodeRGBInto;
        if (!decode(first_.bytes, first_.size, pixels.data(), pixels.size(), static_cast<int>(row_bytes())))
            throw Failure{"Damaged WebP"};
    }

  private:
    static std::string chunk(const WebPDemuxer* parts, const char* name) {
        std::string bytes;
        WebPChunkIterator found{};
        if (WebPDemuxGetChunk(parts, name, 1, &found))
            bytes.assign(reinterpret_cast<const char*>(found.chunk.bytes), found.chunk.size);
        WebPDemuxReleaseChunkIterator(&found);
        return bytes;
    }

    WebPData first_{};
};

}  // namespace

std::unique_ptr<Source> open_webp(std::string_view file) {
    return std::make_unique<WebpSource>(file);
}

}  // namespace pictures
