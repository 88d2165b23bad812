#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace base {

std::string new_uuid();  // random, "xxxxxxxx-xxxx-4xxx-yxxx-xxxxxxxxxxxx"
std::string random_bytes(std::size_t count);
bool is_plain_id(std::string_view text);  // ASCII letters, digits, "-" and "_": also safe as a file name

std::string hex(std::string_view bytes);
std::string base64(std::string_view bytes);
std::optional<std::string> decode_base64(std::string_view text);

std::string sha256(std::string_view bytes);  // 32 bytes
std::string sha256_hex(std::string_view bytes);
std::uint64_t quick_hash(std::string_view bytes);  // not cryptographic; stable across processes

}  // namespace base
