#pragma once

#include <exception>
#include <string_view>

namespace runs {

// The cause of a failure, derived from its message.
struct WhyFailed {
    // Causes that may go away: with time, after a new sign-in, or on another account.
    bool is_overloaded = false;
    bool is_signed_out = false;
    bool is_limit = false;

    // Name of a kind in why_failed.cpp, or "other". Selects the text for the user.
    std::string_view kind;
};
WhyFailed why_failed(std::string_view sentence);
// Prefers the kind of the exception, if it has one, to its message.
WhyFailed why_failed(const std::exception& failure);

}  // namespace runs
