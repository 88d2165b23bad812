#pragma once

#include <cstdint>

// What the app and tavrel-keeper say to each other over the keeper's control socket. Its end means that the
// other side is gone.
namespace platform::keeper {

// From the keeper, once: the program runs, or why it does not.
struct Started {
    std::int32_t error;  // errno, 0 when it runs
    std::int32_t id;
};

// From the app: end the program. It is asked to, and killed after that many milliseconds.
struct Stop {
    std::uint32_t patience;
};

inline constexpr std::uint32_t usual_patience = 500;

// In the environment of all that a keeper has started: its process id. So they are found when it died first.
inline constexpr const char* mark = "TAVREL_KEEPER";

}  // namespace platform::keeper
