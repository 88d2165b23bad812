#pragma once

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

#include "platform/seal.h"

namespace bench {

// Uses a home folder inside `folder`. It contains the key that seals the workspace, so that the user's own
// key isn't touched.
inline void use_home_in(const std::filesystem::path& folder) {
    ::setenv("HOME", std::filesystem::absolute(folder / "home").c_str(), 1);
    platform::make_key();
}

template <class Work>
double milliseconds(Work&& work) {
    const auto begin = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - begin).count();
}

inline void print(const char* what, std::vector<double> times) {
    if (times.empty()) return;
    std::sort(times.begin(), times.end());
    const auto at = [&](double share) {
        return times[static_cast<std::size_t>(share * static_cast<double>(times.size() - 1))];
    };
    std::printf("%-44s %9.2f ms median %9.2f ms 99%% %9.2f ms longest (%zu)\n", what, at(0.5), at(0.99),
                times.back(), times.size());
}

inline void print(const char* what, double time) {
    std::printf("%-44s %9.2f ms\n", what, time);
}

inline long memory_in_megabytes() {
    std::ifstream status{"/proc/self/statm"};
    long pages = 0;
    long resident = 0;
    status >> pages >> resident;
    return resident * 4 / 1024;
}

}  // namespace bench
