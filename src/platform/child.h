#pragma once

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <future>
#include <map>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

namespace platform {

using Environment = std::map<std::string, std::string>;
Environment own_environment();

struct Program {
    std::vector<std::string> arguments;      // first the program: a path, or a name on the app's search path
    std::filesystem::path folder;            // where it works; empty: where the app does
    std::optional<Environment> environment;  // none: the app's own
    std::map<int, int> descriptors;          // beyond the standard three: its number -> ours
    // What it gets to end by itself before it is made to, also when the app has died.
    std::chrono::milliseconds finishing{0};
};

// A child program with everything that it starts. All of it ends when the program ends, when it is stopped,
// when this object goes, and when the app dies in any way. So its output ends with the program, even if
// something that it left behind held on to it.
class Child {
  public:
    // Fails with the system's reason when the program cannot be started.
    explicit Child(const Program& program);
    ~Child();
    Child(Child&&) noexcept;
    Child& operator=(Child&&) noexcept;

    // Writes all of it; false when the program no longer reads. Safe beside a reader on another thread.
    bool write(std::string_view bytes);
    void close_input();

    // The program's standard output and error output. Both want to be read: a full pipe stops the program.
    int output() const;
    int errors() const;

    // For loops around poll(): where write() writes to, and what can be read once nothing of the program is
    // left.
    int input() const;
    int end() const;

    // Its exit code once nothing of it is left; death by signal n counts as 128 + n.
    std::optional<int> wait_for(std::chrono::milliseconds most);
    int wait();

    // Ends the whole tree: asked to first, then killed. Returns when nothing of it is left. May be called
    // while other threads read, write or wait.
    void stop(std::chrono::milliseconds patience = std::chrono::milliseconds{500});

    int id() const;  // the program's process id

  private:
    struct State;
    std::unique_ptr<State> state_;
};

struct Outcome {
    int status = 0;
    std::string output;   // never more than the limit
    std::string errors;   // the last 64 KiB, or as much as of the output where its beginning is kept
    bool is_cut = false;  // there was more of either
    enum Ending { ended, timed_out, too_much, stopped } ending = ended;
};

struct Limits {
    std::chrono::milliseconds time{60'000};
    std::size_t output = 1 << 20;
    enum { all, end, beginning } keep = all;  // of longer output; with `all` it is a reason to stop
    std::stop_token stop;
};

// Runs a program to its end with that input. Fails only when it cannot be started.
Outcome run_program(const Program& program, std::string_view input = {}, const Limits& limits = {});

// Starts a program of the desktop (a browser, a terminal) that lives on by itself. Its exit code comes later,
// for whoever wants to know whether it refused. Fails as Child does.
std::future<int> start_detached(const Program& program);

}  // namespace platform
