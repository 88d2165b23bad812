#pragma once

#include <stdexcept>
#include <string>
#include <string_view>

namespace base {

// What went wrong, as the sentence that the user reads.
class Failure : public std::runtime_error {
  public:
    explicit Failure(const std::string& sentence) : std::runtime_error(sentence) {}
};

// Runs `work`; whatever fails in it is told with this sentence instead.
template <class Work>
auto or_say(const char* sentence, Work&& work) {
    try {
        return work();
    } catch (const std::exception&) {
        throw Failure{sentence};
    }
}

}  // namespace base

// The one name that every folder uses as it stands.
using base::Failure;
