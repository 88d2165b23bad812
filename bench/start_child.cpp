// Compares starting a program through the keeper, which ends its whole process tree, with a plain start.
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include "measure.h"
#include "platform/child.h"

int main() {
    std::vector<double> plain;
    std::vector<double> durations;
    for (int i = 0; i < 500; ++i) {
        plain.push_back(bench::milliseconds([] {
            char program[] = "/bin/true";
            char* arguments[] = {program, nullptr};
            pid_t id = 0;
            ::posix_spawn(&id, program, nullptr, nullptr, arguments, ::environ);
            ::waitpid(id, nullptr, 0);
        }));
        durations.push_back(
            bench::milliseconds([] { platform::Child{{.arguments = {"/bin/true"}}}.wait(); }));
    }
    bench::print("started plainly, to its end", plain);
    bench::print("a Child, to its end", durations);
}
