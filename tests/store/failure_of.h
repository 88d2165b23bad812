#pragma once

#include <functional>
#include <string>

#include "base/failure.h"

// Returns the message of the failure, empty if there is none.
inline std::string failure_of(const std::function<void()>& work) {
    try {
        work();
    } catch (const Failure& failure) {
        return failure.what();
    }
    return "";
}

inline std::string kind_of_failure(const std::function<void()>& work) {
    try {
        work();
    } catch (const Failure& failure) {
        return std::string{failure.kind};
    }
    return "none";
}
