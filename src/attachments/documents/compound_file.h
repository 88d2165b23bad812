#pragma once

#include <string>
#include <string_view>

namespace attachments {

// Returns a stream of a compound file, the container format of old Office files. Empty if there is no stream
// with this name; fails if the file is damaged or has another format.
std::string read_stream(std::string_view file, std::string_view name);

}  // namespace attachments
