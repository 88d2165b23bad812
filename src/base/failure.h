#pragma once

#include <stdexcept>
#include <string>
#include <string_view>

namespace base {

// Exception whose message is shown to the user. Code that has to tell failures apart compares `kind`, a word
// chosen by the component that throws, never the message.
class Failure : public std::runtime_error {
  public:
    explicit Failure(const std::string& message, const char* kind = "")
        : std::runtime_error(message), kind(kind) {}
    const std::string_view kind;
};

// Runs `work` and replaces any exception with a Failure that has this message.
template <class Work>
auto or_fail(const char* message, Work&& work) {
    try {
        return work();
    } catch (const std::exception&) {
        throw Failure{message};
    }
}

}  // namespace base

// The only name from this namespace that all folders use unqualified.
using base::Failure;
