#pragma once

#include "store/connection.h"

namespace store {

// Error messages for the phases of a copy; null: that of the database.
struct CopyErrorMessages {
    const char* open = nullptr;
    const char* begin = nullptr;
    const char* copy = nullptr;
    const char* finish = nullptr;
};

// Copies everything that `from` contains at one moment, in steps short enough that nobody who uses either
// database has to wait. `to` changes with the last step only. If something fails before, including
// `before_step`, it stays as it was.
void copy_contents(
    Connection& from, Connection& to, const std::function<void()>& before_step = [] {},
    const CopyErrorMessages& messages = {});

// Like copy_workspace() in workspace.h, but `before_step` can throw to cancel the copy.
void copy_workspace(const std::filesystem::path& file, const std::filesystem::path& copy,
                    const std::function<void()>& before_step, const CopyErrorMessages& messages = {});

}  // namespace store
