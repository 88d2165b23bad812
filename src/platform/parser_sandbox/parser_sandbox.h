#pragma once

#include <cstddef>
#include <string>
#include <string_view>

// Sandbox for small programs that parse untrusted files with libraries known for security holes. They get the
// file on standard input and write the result to standard output.
namespace parser_sandbox {

inline constexpr int failed = 2;  // exit status if setting up the sandbox, reading or writing fails

struct Requirements {
    std::size_t memory = std::size_t{1} << 30;
    bool threads = false;
};

// Limits memory and CPU time and installs a seccomp filter. From then on, the program can only open files for
// reading, compute and write its output.
void enter_sandbox(const Requirements& requirements = {});

std::string read_input();
void write_output(std::string_view rest);

}  // namespace parser_sandbox
