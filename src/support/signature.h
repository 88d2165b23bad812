#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace support {

// What a signature in minisign's form says of the file, when it is that key's; nothing otherwise. Key and
// signature are the Base64 texts of their files.
std::optional<std::string> signed_comment(int file, std::string_view signature, std::string_view key);

}  // namespace support
