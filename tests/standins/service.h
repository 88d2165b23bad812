#pragma once

#include <atomic>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "base/files.h"
#include "base/json.h"
#include "net/server.h"

namespace standins {

using Play = std::function<net::Answer(const net::Incoming&)>;

// A web service in the test's own process that plays a script and remembers what it was asked.
class Service {
  public:
    Service();
    std::string address() const;  // "http://127.0.0.1:1234"

    // What requests for a path get; a path may end in "*". What was said last for a path holds; other paths
    // get 404.
    void on(const std::string& path, Play play);
    void on(const std::string& path,
            std::vector<net::Answer> answers);  // one after the other, the last one again
    void on(const std::string& path, const Json& body) { on(path, {json(body)}); }

    // Hears of each request before the plays do, and may answer it itself.
    using First = std::function<std::optional<net::Answer>(const net::Incoming&)>;
    void answer_first(First first);

    std::vector<net::Incoming> requests() const;
    net::Incoming wait_for_request(std::size_t number = 0);  // the first, the second …

    static net::Answer json(const Json& body, int status = 200);

  private:
    net::Answer answer(const net::Incoming& request);

    mutable std::mutex mutex_;
    std::condition_variable changed_;
    std::vector<std::pair<std::string, Play>> plays_;
    std::vector<net::Incoming> requests_;
    First first_;
    net::Server server_;  // last: its threads use what stands above
};

Play silent();                                    // takes the request and never answers
Play endless(std::string piece);                  // says it again and again
Play streaming(std::vector<std::string> pieces);  // each sent for itself
Play stalling(std::vector<std::string> pieces);   // the same, but never ends

// A port that turns every connection away, or one that answers it with these bytes, whatever was asked. One
// that stays open for a second request takes that and breaks off.
class RawPort {
  public:
    explicit RawPort(std::optional<std::string> bytes, bool takes_second = false);
    ~RawPort();
    std::string address() const;
    int taken() const { return taken_; }  // requests

  private:
    void serve();
    base::Descriptor socket_;
    std::string bytes_;
    const bool takes_second_;
    std::atomic<int> taken_ = 0;
    std::jthread thread_;
};

}  // namespace standins
