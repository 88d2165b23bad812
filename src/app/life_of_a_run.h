#pragma once

namespace app {

// Registers the lists of life_of_a_run.cpp with the folders that use them. Call once, before the first run.
void set_life_of_a_run();

}  // namespace app
