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
        const WebPData first = frame.fragment;  // lies in the file
        WebPDemuxReleaseIterator(&frame);
        read_orientation(parts.get());

        int wide = 0;
        int high = 0;
        if (!WebPGetInfo(first.bytes, first.size, &wide, &high)) throw Failure{"Damaged WebP"};
        set_size(wide, high);
        pixels.resize(std::size_t(wide) * std::size_t(high) * 3);
        if (!WebPDecodeRGBInto(first.bytes, first.size, pixels.data(), pixels.size(), wide * 3))
            throw Failure{"Damaged WebP"};
    }

  private:
    void read_orientation(const WebPDemuxer* parts) {
        WebPChunkIterator chunk{};
        if (WebPDemuxGetChunk(parts, "EXIF", 1, &chunk))
            orientation =
                orientation_in({reinterpret_cast<const char*>(chunk.chunk.bytes), chunk.chunk.size});
        WebPDemuxReleaseChunkIterator(&chunk);
    }
};

}  // namespace

std::unique_ptr<Source> open_webp(std::string_view file) {
    return std::make_unique<WebpSource>(file);
}

}  // namespace pictures
