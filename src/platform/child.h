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
Environment app_environment();

struct Program {
    std::vector<std::string> arguments;      // the first is the program: a path, or a name for find_program()
    std::filesystem::path folder;            // working directory; empty: the app's own
    std::optional<Environment> environment;  // nullopt: the app's own
    std::map<int, int> descriptors;          // in addition to 0, 1 and 2: number in the program -> ours
    // Time to exit by itself after a stop or the death of the app, before any signal is sent.
    std::chrono::milliseconds grace_period{0};
};

// A child program and all its descendants. They all end when the program exits, when it is stopped, when this
// object is destroyed and when the app dies in any way. So the output always ends too, even if a background
// process still holds the pipe.
class Child {
  public:
    // Fails with the system's error message if the program can't be started.
    explicit Child(const Program& program);
    ~Child();
    Child(Child&&) noexcept;
    Child& operator=(Child&&) noexcept;

    // Writes everything. Returns false if the program no longer reads. Another thread may read meanwhile.
    bool write(std::string_view bytes);
    void close_input();

    // The program's standard output and error output. Both must be read: a full pipe blocks the program.
    int output() const;
    int errors() const;

    // Descriptors for poll(). input() is the one that write() uses; end() becomes readable when the program
    // and all its descendants have ended.
    int input() const;
    int end() const;

    // Wait until the program and all its descendants have ended. Return its exit code, or 128 + n if signal n
    // killed it. wait_for() returns nullopt on a timeout.
    std::optional<int> wait_for(std::chrono::milliseconds timeout);
    int wait();

    // Ends the whole process tree: with SIGTERM first, with SIGKILL after `kill_delay`. Returns when no
    // process is left. May be called while other threads read, write or wait.
    void stop(std::chrono::milliseconds kill_delay = std::chrono::milliseconds{500});

    int id() const;  // the program's process id

  private:
    struct State;
    std::unique_ptr<State> state_;
};

struct Outcome {
    int status = 0;
    std::string output;         // at most Limits::output bytes
    std::string errors;         // the last 64 KiB; with Limits::beginning the first Limits::output bytes
    bool is_truncated = false;  // `output` or `errors` was longer
    enum EndReason { exited, timed_out, output_too_long, stopped } end_reason = exited;
};

struct Limits {
    std::chrono::milliseconds timeout{60'000};
    std::size_t output = 1 << 20;
    enum { all, end, beginning } keep = all;  // part kept of longer output; `all` stops the program instead
    std::stop_token stop;
};

// Runs a program to its end, with `input` as its standard input. Fails only if it can't be started.
Outcome run_program(const Program& program, std::string_view input = {}, const Limits& limits = {});

// Starts a desktop program, such as a browser or a terminal, that keeps running when the app ends. The future
// gets its exit code, which tells whether it refused. Fails like Child's constructor.
std::future<int> start_detached(const Program& program);

}  // namespace platform
