#include "phone/qr_code.h"

#include <algorithm>
#include <fmt/format.h>
#include <memory>
#include <qrencode.h>

namespace phone {

std::string render_pairing_qr(std::string_view text) {
    constexpr int quiet_zone = 4;
    constexpr int min_width = 220;
    const std::unique_ptr<QRcode, void (*)(QRcode*)> code{
        ::QRcode_encodeString(std::string{text}.c_str(), 0, QR_ECLEVEL_M, QR_MODE_8, 1), &::QRcode_free};
    if (!code) return {};
    const int modules = code->width + 2 * quiet_zone;
    const int unit = std::max(1, (min_width + modules - 1) / modules);
    std::string svg = fmt::format(
        R"(<?xml version="1.0" standalone="yes"?><svg xmlns="http://www.w3.org/2000/svg" version="1.1" width="{0}" height="{0}" viewBox="0 0 {0} {0}" shape-rendering="crispEdges"><rect x="0" y="0" width="{0}" height="{0}" fill="#fff"/><path fill="#000" d=")",
        unit * modules);
    for (int index = 0; index < code->width * code->width; ++index) {
        if ((code->data[index] & 1) == 0) continue;
        const int left = (index % code->width + quiet_zone) * unit;
        const int top = (index / code->width + quiet_zone) * unit;
        svg += fmt::format("M{0} {1}h{2}v{2}H{0}V{1}", left, top, unit);
    }
    return svg + "\"/></svg>";
}

}  // namespace phone
