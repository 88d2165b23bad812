#pragma once

namespace app {

struct Services;

void start_background_work(Services& services);  // before the first run

}  // namespace app
