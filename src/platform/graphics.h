#pragma once

namespace platform {

// Whether a graphics card renders 3D graphics, so that high frame rates cost little.
bool has_graphics_card();

}  // namespace platform
