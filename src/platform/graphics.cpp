#include "platform/graphics.h"

#include <algorithm>
#include <filesystem>
#include <unistd.h>

namespace platform {

// Looks for a render node (/dev/dri/renderD…) that the user may access.
bool has_graphics_card() {
    std::error_code problem;
    const std::filesystem::directory_iterator nodes{"/dev/dri", problem};
    return std::any_of(begin(nodes), end(nodes), [](const std::filesystem::directory_entry& node) {
        return node.path().filename().native().starts_with("renderD") &&
               access(node.path().c_str(), R_OK | W_OK) == 0;
    });
}

}  // namespace platform
