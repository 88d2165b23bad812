#pragma once

#include <filesystem>
#include <optional>
#include <string_view>

#include "store/workspace.h"

namespace phone {

// The file behind a picture's path as the phone read it; nothing unless the workspace itself points there: a
// run that was given it, made it or names it in its own folder, or a post that waits for the person.
std::optional<std::filesystem::path> find_image_for_phone(store::Workspace& workspace, std::string_view path);

}  // namespace phone
