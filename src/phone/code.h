#pragma once

#include <string>
#include <string_view>

namespace phone {

// The text as a QR code, an SVG document. Empty when it is too long for one.
std::string render_pairing_qr(std::string_view text);

}  // namespace phone
