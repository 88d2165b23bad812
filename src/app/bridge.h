#pragma once

#include <chrono>
#include <functional>
#include <string>
#include <string_view>

#include "app/assets/assets.h"
#include "app/session.h"
#include "app/thread_pool.h"

namespace app {

struct CallResult {
    bool failed = false;
    std::string text;  // the result as JSON text, or the error message
};

// Passes calls from pages to the back end. There is no other way: the window, the headless host and the tests
// all use it.
class Bridge {
  public:
    explicit Bridge(Session& session) : session_(session) {}

    using Reply = std::function<void(CallResult answer)>;

    // Returns at once and calls `reply` exactly once, on another thread. `arguments` is the text of a JSON
    // object. It is parsed, and the result serialized, on the thread that runs the command.
    void call(std::string_view origin, std::string_view window, std::string_view command,
              std::string arguments, Reply reply);

    // Returns a file that pages load in addition to the front end's own: pictures of records, boards, media
    // and the browser. nullopt for any other path. Callable from any thread.
    std::optional<assets::Response> file(std::string_view path) const;

    // Waits until all calls so far have their reply. Returns false on timeout.
    bool wait(std::chrono::milliseconds timeout = std::chrono::hours{24 * 365});

  private:
    Session& session_;
    ThreadPool quick_{1};
    ThreadPool others_;
};

}  // namespace app
