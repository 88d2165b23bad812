#pragma once

#include <chrono>
#include <functional>
#include <string>
#include <string_view>

#include "app/assets/assets.h"
#include "app/session.h"
#include "app/workers.h"

namespace app {

struct Answer {
    bool failed = false;
    std::string text;  // the result as JSON text, or the sentence that says what went wrong
};

// The one way from a page to the back end. The window, the headless host and the tests all go through it.
class Bridge {
  public:
    explicit Bridge(Session& session) : session_(session) {}

    using Reply = std::function<void(Answer answer)>;

    // Returns at once. The reply comes exactly once, from another thread. The arguments are the text of one
    // JSON object; reading them and writing the result is the command's thread's work, not the caller's.
    void call(std::string_view origin, std::string_view window, std::string_view command,
              std::string arguments, Reply reply);

    // What pages load as a file beside their own: the pictures of records, and those of the library. Nothing
    // for any other path. From any thread.
    std::optional<assets::Response> file(std::string_view path) const;

    // Until every call so far has its reply; false when that takes longer.
    bool wait(std::chrono::milliseconds most = std::chrono::hours{24 * 365});

  private:
    Session& session_;
    Workers quick_{1};
    Workers others_;
};

}  // namespace app
