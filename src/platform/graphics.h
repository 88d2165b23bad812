#pragma once

namespace platform {

// Whether pictures in three dimensions are drawn by a card, so that many of them a second cost little.
bool has_graphics_card();

}  // namespace platform
