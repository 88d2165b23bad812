#pragma once

#include <stdexcept>
#include <string>
#include <string_view>

namespace base {

// What went wrong, as the sentence that the user reads. Where more hangs on the reason than what is read, it
// has a kind, a word that the room which fails names; nobody compares sentences.
class Failure : public std::runtime_error {
  public:
    explicit Failure(const std::string& sentence, const char* kind = "")
        : std::runtime_error(sentence), kind(kind) {}
    const std::string_view kind;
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
