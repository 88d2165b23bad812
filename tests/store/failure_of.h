#pragma once

#include <functional>
#include <string>

#include "base/failure.h"

// The sentence with which it fails; empty when it does not.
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
