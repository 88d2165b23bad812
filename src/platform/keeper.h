#pragma once

#include <cstdint>

// Protocol between the app and tavrel-keeper on the keeper's control socket. A closed socket means that the
// other side has ended.
namespace platform::keeper {

// Sent once by the keeper after trying to start the program.
struct Started {
    std::int32_t error;  // errno, 0 if the program runs
    std::int32_t id;
};

// Sent by the app to end the program: with SIGTERM, and with SIGKILL after `kill_delay` milliseconds.
struct Stop {
    std::uint32_t kill_delay;
};

inline constexpr std::uint32_t default_kill_delay = 500;

// Environment variable with the keeper's process id. All descendants of the keeper inherit it, so that they
// can be found if the keeper dies first.
inline constexpr const char* id_variable = "TAVREL_KEEPER";

}  // namespace platform::keeper
