#pragma once

#include "store/connection.h"

namespace store {

// What the person reads when a part of a copy fails; null: what the database says.
struct CopyRefusals {
    const char* open = nullptr;
    const char* begin = nullptr;
    const char* copy = nullptr;
    const char* finish = nullptr;
};

// SQLite's online copy, in steps short enough that nobody who works with either database waits: `to` gets
// all that `from` held at one moment. It changes whole with the last step, or not at all when something fails
// before, `before_step` included.
void copy_contents(
    Connection& from, Connection& to, const std::function<void()>& before_step = [] {},
    const CopyRefusals& say = {});

// copy_workspace() that can be ended by a failure before each step.
void copy_workspace(const std::filesystem::path& file, const std::filesystem::path& copy,
                    const std::function<void()>& before_step, const CopyRefusals& say = {});

}  // namespace store
