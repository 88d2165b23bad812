#pragma once

#include <optional>
#include <string>
#include <string_view>

// The module's functions for the curve P-256, documented in ciphers.h.
namespace ciphers {

std::optional<std::string> public_key(std::string_view private_key);
std::optional<std::string> shared_secret(std::string_view private_key, std::string_view other);

}  // namespace ciphers
