#include "platform/graphics.h"

#include <algorithm>
#include <filesystem>
#include <unistd.h>

namespace platform {

// A card that can compute has a node of its own, and the person's programs may write to it.
bool has_graphics_card() {
    std::error_code problem;
    const std::filesystem::directory_iterator nodes{"/dev/dri", problem};
    return std::any_of(begin(nodes), end(nodes), [](const std::filesystem::directory_entry& node) {
        return node.path().filename().native().starts_with("renderD") &&
               access(node.path().c_str(), R_OK | W_OK) == 0;
    });
}

}  // namespace platform
