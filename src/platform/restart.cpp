#include "platform/restart.h"

#include <fstream>
#include <string>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>
#include <vector>

namespace platform {

void restart_program(const std::filesystem::path& program) {
    const char* const arguments[] = {program.c_str(), nullptr};
    ::execv(program.c_str(), const_cast<char* const*>(arguments));
    ::_exit(1);
}

void reap_leftover_children() {
    const std::string process = std::to_string(::getpid());
    std::ifstream list{"/proc/" + process + "/task/" + process + "/children"};
    std::vector<pid_t> children;
    for (pid_t child = 0; list >> child;)
        children.push_back(child);
    if (children.empty()) return;
    std::thread{[children] {
        for (const pid_t child : children)
            ::waitpid(child, nullptr, 0);
    }}.detach();
}

}  // namespace platform
