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
inline constexpr base::JsonOptions message_json_options{.max_depth = 1'000};

// DevTools protocol connection to a Chromium, over the pipe that it was started with. Each client has its own
// sessions.
class DevTools {
  public:
    // Receives a complete message from the browser, or null once the browser has ended. Called on the reader
    // thread, so it must not wait for an answer.
    using MessageHandler = std::function<void(const Json& message)>;

    // `handler` receives the messages of all sessions that were not taken over.
    DevTools(base::Descriptor to_browser, base::Descriptor from_browser, MessageHandler handler);
    ~DevTools();
    DevTools(const DevTools&) = delete;

    void wait_for_end();  // until the last callback has returned

    // Sends a command and returns its result. Fails with the browser's error message, or after `timeout`.
    Json call(const char* method, Json params = Json::object(), const std::string& session = {},
              std::chrono::milliseconds timeout = std::chrono::seconds{10});

    // Sends a command without waiting for its result. Commands from one thread arrive in order.
    void send(const char* method, Json params = Json::object(), const std::string& session = {});

    // Terminates a script that never ends, since it would block leaving its page. Returns true if there was
    // none.
    bool terminate_hanging_script(const std::string& session);

    // Forwards a client's message with a new id. `answer` receives the browser's complete reply.
    void forward(Json message, MessageHandler answer);

    // Redirects the messages of this session, and of sessions opened in it, to `handler`.
    void set_session_handler(const std::string& session, MessageHandler handler);
    void detach_session(const std::string& session);

  private:
    using SharedHandler = std::shared_ptr<const MessageHandler>;

    void read();
    void dispatch(const Json& message);
    void notify_end();
    void write(const Json& message);

    const base::Descriptor to_browser_, from_browser_;
    const SharedHandler default_handler_;
    std::mutex write_mutex_;

    std::mutex mutex_;
    bool has_ended_ = false;
    std::int64_t last_id_ = 0;
    std::map<std::int64_t, MessageHandler> pending_;
    std::map<std::string, SharedHandler, std::less<>> session_handlers_;
    std::thread reader_;  // last member, since it uses the others
};

}  // namespace browser
