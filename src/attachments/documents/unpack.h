#pragma once

#include <filesystem>

namespace attachments {

void unpack_zip(const std::filesystem::path& path, const std::filesystem::path& target);

}  // namespace attachments
