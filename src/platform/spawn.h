#pragma once

#include <map>
#include <string>
#include <sys/types.h>
#include <vector>

#include "platform/child.h"

namespace platform {

// Starts arguments[0] in a session of its own with exactly these descriptors (its number -> ours), no blocked
// signals and the usual answer to each.
pid_t spawn(const std::vector<std::string>& arguments, const std::map<int, int>& descriptors,
            const Program& program);

// The program's arguments with its full path in front.
std::vector<std::string> resolved_arguments(const Program& program);

// As start_detached() in child.h; a stop kills the program itself.
std::future<int> start_detached(const Program& program, const std::stop_token& stop);

int exit_code(int wait_status);  // death by signal n counts as 128 + n

}  // namespace platform
