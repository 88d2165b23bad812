#pragma once

#include <filesystem>
#include <optional>
#include <string_view>

#include "store/workspace.h"

namespace phone {

// Returns the image file for a path that the phone has read. nullopt unless the workspace refers to it: a run
// has received or created it, or names it in its own folder, or a post that waits for approval contains it.
std::optional<std::filesystem::path> find_image_for_phone(store::Workspace& workspace, std::string_view path);

}  // namespace phone
