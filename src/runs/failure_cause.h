#pragma once

#include <exception>
#include <string_view>

namespace runs {

// The cause of a failure, derived from its message.
struct FailureCause {
    // Causes that may go away: with time, after a new sign-in, or on another account.
    bool is_overloaded = false;
    bool is_signed_out = false;
    bool is_limit = false;

    // Name of a kind in failure_cause.cpp, or "other". Selects the text for the user.
    std::string_view kind;
};
FailureCause classify_failure(std::string_view message);
// Prefers the kind of the exception, if it has one, to its message.
FailureCause classify_failure(const std::exception& failure);

}  // namespace runs
