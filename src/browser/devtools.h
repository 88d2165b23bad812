#pragma once

#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <thread>

#include "base/files.h"
#include "base/json.h"

namespace browser {

// Allows deep nesting, since an agent reads page content that is nested as deeply as the page's elements.
inline constexpr base::JsonForm of_browser{.levels = 1'000};

// DevTools protocol connection to a Chromium, over the pipe that it was started with. Each client has its own
// sessions.
class DevTools {
  public:
    // Receives a complete message from the browser, or null once the browser has ended. Called on the reader
    // thread, so it must not wait for an answer.
    using Hear = std::function<void(const Json& message)>;

    // `hear` receives the messages of all sessions that were not taken over.
    DevTools(base::Descriptor to_browser, base::Descriptor from_browser, Hear hear);
    ~DevTools();
    DevTools(const DevTools&) = delete;

    void wait_for_end();  // until the last callback has returned

    // Sends a command and returns its result. Fails with the browser's error message, or after `patience`.
    Json ask(const char* method, Json params = Json::object(), const std::string& session = {},
             std::chrono::milliseconds patience = std::chrono::seconds{10});

    // Sends a command without waiting for its result. Commands from one thread arrive in order.
    void tell(const char* method, Json params = Json::object(), const std::string& session = {});

    // Terminates a script that never ends, since it would block leaving its page. Returns true if there was
    // none.
    bool free_page(const std::string& session);

    // Forwards a client's message with a new id. `answer` receives the browser's complete reply.
    void pass(Json message, Hear answer);

    // Redirects the messages of this session, and of sessions opened in it, to `hear`.
    void take_over(const std::string& session, Hear hear);
    void leave(const std::string& session);

  private:
    using Owner = std::shared_ptr<const Hear>;

    void read();
    void take(const Json& message);
    void end();
    void write(const Json& message);

    const base::Descriptor to_browser_, from_browser_;
    const Owner hear_;
    std::mutex writing_;

    std::mutex mutex_;
    bool has_ended_ = false;
    std::int64_t last_ = 0;
    std::map<std::int64_t, Hear> waiting_;
    std::map<std::string, Owner, std::less<>> owners_;  // by session
    std::thread reader_;                                // last member, since it uses the others
};

}  // namespace browser
