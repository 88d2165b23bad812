#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace support {

// Returns the trusted comment of a minisign signature if it is valid for the file and the key, otherwise
// nullopt. Key and signature are the Base64 texts of their files.
std::optional<std::string> signed_comment(int file, std::string_view signature, std::string_view key);

}  // namespace support
