#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "base/guarded.h"
#include "store/connection.h"

namespace phone {

// The one code that lets a phone in: short, shown by the computer, good for one phone and ten minutes.
// Whoever guesses is refused after a few tries.
class Pairing {
  public:
    static constexpr std::int64_t lifetime = 600;  // seconds

    std::string begin();  // an earlier code ends
    void end();

    // The phone's token, for {code, name}. Fails with the sentence that the phone shows.
    std::string pair(store::Connection& db, const Json& request, const std::string& client);

  private:
    struct Pending {
        std::string code;
        std::int64_t expires = 0;
        int failures = 0;
        std::map<std::string, int> failures_of;  // by client
    };

    std::mutex mutex_;  // taken after the workspace
    std::optional<Pending> pending_ GUARDED_BY(mutex_);
};

}  // namespace phone
