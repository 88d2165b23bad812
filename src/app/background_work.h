#pragma once

namespace app {

struct Services;

void start_background_work(Services& services);  // call before the first run

}  // namespace app
