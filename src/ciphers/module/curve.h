#pragma once

#include <optional>
#include <string>
#include <string_view>

// What the module's table offers of the curve P-256; ciphers.h tells what each does.
namespace ciphers {

std::optional<std::string> public_key(std::string_view own);
std::optional<std::string> shared_secret(std::string_view own, std::string_view other);

}  // namespace ciphers
