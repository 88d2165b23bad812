#pragma once

#include <map>
#include <string>
#include <sys/types.h>
#include <vector>

#include "platform/child.h"

namespace platform {

// Starts arguments[0] in a new session, with exactly these descriptors (number in the program -> ours), no
// blocked signals and default signal handlers.
pid_t spawn(const std::vector<std::string>& arguments, const std::map<int, int>& descriptors,
            const Program& program);

// Returns the program's arguments, the first with its full path. Fails if the program is not found.
std::vector<std::string> resolved_arguments(const Program& program);

// Like start_detached() in child.h, but `stop` kills the program. Its children go on.
std::future<int> start_detached(const Program& program, const std::stop_token& stop);

int exit_code(int wait_status);  // 128 + n if signal n killed the process

}  // namespace platform
