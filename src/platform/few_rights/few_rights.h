#pragma once

#include <cstddef>
#include <string>
#include <string_view>

// For small programs that read what strangers made, with libraries that have had holes: bytes come in on
// standard input, and what was found in them goes out on standard output.
namespace few_rights {

inline constexpr int failed = 2;  // how they end when the system doesn't let them work

struct Needs {
    std::size_t memory = std::size_t{1} << 30;
    bool threads = false;
};

// From here on the program can read and compute, and tell what it found.
void give_up_rights(const Needs& needs = {});

std::string read_input();
void write_output(std::string_view rest);

}  // namespace few_rights
