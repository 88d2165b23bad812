#pragma once

#include <string>
#include <string_view>

namespace attachments {

// The stream of that name in a compound file, the small file system that old Office files are. Empty when
// there is none; fails when the file is no such file or damaged.
std::string read_stream(std::string_view file, std::string_view name);

}  // namespace attachments
