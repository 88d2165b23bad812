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

// What an agent reads of a page lies as deep as the page's elements do.
inline constexpr base::JsonForm of_browser{.levels = 1'000};

// What one Chromium and those who use it say to each other, over the pipe that it was started with. Everybody
// has sessions of their own there.
class DevTools {
  public:
    // Gets a whole message as the browser sent it; null once the browser has ended. Runs where answers are
    // read, so it must not wait for one.
    using Hear = std::function<void(const Json& message)>;

    // `hear` gets what is told in sessions that nobody has taken over.
    DevTools(base::Descriptor to_browser, base::Descriptor from_browser, Hear hear);
    ~DevTools();
    DevTools(const DevTools&) = delete;

    void wait_for_end();  // until nobody hears anything more

    // Gives the answer's result. Fails with the browser's own reason, or when it takes too long.
    Json ask(const char* method, Json params = Json::object(), const std::string& session = {},
             std::chrono::milliseconds patience = std::chrono::seconds{10});

    // Waits for nothing. What one thread tells arrives in that order.
    void tell(const char* method, Json params = Json::object(), const std::string& session = {});

    // Ends a script that never ends: it would hold up whatever leads away from its page. Gives whether there
    // was none.
    bool free_page(const std::string& session);

    // For others: their message goes on as it is, and so does its answer.
    void pass(Json message, Hear answer);

    // Whatever is told in this session, and in those that are opened in it, belongs to somebody else.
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
    std::thread reader_;                                // last: it uses what stands above
};

}  // namespace browser
