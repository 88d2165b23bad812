#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace app {

// A mode of the program without the app, selected by the first argument. Most are tool servers, started by
// agent programs.
struct Mode {
    std::string_view name;
    std::size_t min_arguments;                               // after the name; there may be more
    const char* usage_error;                                 // error message if there are fewer
    void (*run)(const std::vector<std::string>& arguments);  // the arguments after the name, unchanged
};

// Returns the mode for the program's arguments, without the program name. null if there is none.
const Mode* find_mode(const std::vector<std::string>& arguments);

// Runs the mode, for a tool server until its input ends, and returns the exit status.
int run_mode(const Mode& mode, const std::vector<std::string>& arguments);

}  // namespace app
