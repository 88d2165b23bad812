#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "store/quick_record.h"

// Which runs hold or name a picture, for whoever was asked to show it.
namespace accounts {

bool is_image_file_name(std::string_view name);

// A number that stands for the end of a picture's path. Two pictures may share it.
using PictureMark = std::uint32_t;
PictureMark mark_of_picture(std::string_view path);

// Of the pictures that came with the request, that the agent made, and that its answer names.
std::vector<PictureMark> marks_of_pictures(const store::QuickRecord& task);

}  // namespace accounts
