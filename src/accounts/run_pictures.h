#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "store/quick_record.h"

// Marks that tell which runs contain or mention a picture, for checking whether it may be shown.
namespace accounts {

bool is_image_file_name(std::string_view name);

// Hash of the end of a picture's path. Different pictures may have the same hash.
using PictureHash = std::uint32_t;
PictureHash hash_picture_path(std::string_view path);

// Returns the hashes of pictures that came with the request, were made by the agent or are in its answer.
std::vector<PictureHash> picture_hashes(const store::QuickRecord& task);

}  // namespace accounts
