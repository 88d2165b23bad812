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

// The short code that the computer shows to pair a phone. It is valid for one phone and ten minutes. After a
// few wrong codes, a client is refused.
class Pairing {
  public:
    static constexpr std::int64_t lifetime = 600;  // seconds

    std::string create_code();  // replaces an earlier code
    void revoke_code();

    // Pairs a phone that sends {code, name}, and returns its token. Fails with a message for the phone.
    std::string pair(store::Connection& db, const Json& request, const std::string& client);

  private:
    struct Pending {
        std::string code;
        std::int64_t expires = 0;
        int failures = 0;
        std::map<std::string, int> client_failures;
    };

    std::mutex mutex_;  // lock order: after the workspace lock
    std::optional<Pending> pending_ GUARDED_BY(mutex_);
};

}  // namespace phone
