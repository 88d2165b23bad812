#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace app {

// The tool servers that agent programs start: the same program, chosen by its first argument.
struct Mode {
    std::string_view name;
    std::size_t least_arguments;                             // after the name; more are ignored
    const char* too_few;                                     // what is said when there are fewer
    void (*run)(const std::vector<std::string>& arguments);  // those after the name, as they were given
};

// By the program's arguments, its own name left out.
const Mode* find_mode(const std::vector<std::string>& arguments);

// Serves until the input ends and gives the exit status.
int run_mode(const Mode& mode, const std::vector<std::string>& arguments);

}  // namespace app
