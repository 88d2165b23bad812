#pragma once

namespace app {

// Hands the lists of life_of_a_run.cpp over to the rooms that go through them. Once, before the first run.
void set_life_of_a_run();

}  // namespace app
