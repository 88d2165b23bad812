#pragma once

namespace app {

// Registers the lists of run_steps.cpp with the folders that use them. Call once, before the first run.
void register_run_steps();

}  // namespace app
