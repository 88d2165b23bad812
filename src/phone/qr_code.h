#pragma once

#include <string>
#include <string_view>

namespace phone {

// Returns the text as a QR code in SVG format, empty if it is too long.
std::string render_pairing_qr(std::string_view text);

}  // namespace phone
