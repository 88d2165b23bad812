#pragma once

#include <cstddef>
#include <string>
#include <string_view>

// Sandbox for small programs that parse untrusted files with libraries known for security holes. They get the
// file on standard input and write the result to standard output.
namespace few_rights {

inline constexpr int failed = 2;  // exit status if setting up the sandbox, reading or writing fails

struct Needs {
    std::size_t memory = std::size_t{1} << 30;
    bool threads = false;
};

// Limits memory and CPU time and installs a seccomp filter. From then on, the program can only open files for
// reading, compute and write its output.
void give_up_rights(const Needs& needs = {});

std::string read_input();
void write_output(std::string_view rest);

}  // namespace few_rights
