#pragma once

#include <exception>
#include <string_view>

namespace runs {

// What the sentence of a failure tells about its cause.
struct WhyFailed {
    // These may pass: with time, with a new sign-in, on another account.
    bool is_overloaded = false;
    bool is_signed_out = false;
    bool is_limit = false;

    // What the person is told: the name of a kind in why_failed.cpp, or "other".
    std::string_view kind;
};
WhyFailed why_failed(std::string_view sentence);
WhyFailed why_failed(
    const std::exception& failure);  // its kind, where it has one, is surer than its sentence

}  // namespace runs
