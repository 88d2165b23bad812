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

// A web service in the test's own process that plays scripted answers and records its requests.
class Service {
  public:
    Service();
    std::string address() const;  // "http://127.0.0.1:1234"

    // Sets the answers for a path, which may end in "*". The last call counts. Other paths get 404.
    void on(const std::string& path, Play play);
    void on(const std::string& path,
            std::vector<net::Answer> answers);  // in this order; the last one is repeated
    void on(const std::string& path, const Json& body) { on(path, {json(body)}); }

    // Gets each request before the scripted answers do, and may answer it itself.
    using First = std::function<std::optional<net::Answer>(const net::Incoming&)>;
    void answer_first(First first);

    std::vector<net::Incoming> requests() const;
    net::Incoming wait_for_request(std::size_t number = 0);  // 0 is the first

    static net::Answer json(const Json& body, int status = 200);

  private:
    net::Answer answer(const net::Incoming& request);

    mutable std::mutex mutex_;
    std::condition_variable changed_;
    std::vector<std::pair<std::string, Play>> plays_;
    std::vector<net::Incoming> requests_;
    First first_;
    net::Server server_;  // last, since its threads use the members above
};

Play silent();                                    // accepts the request and never answers
Play endless(std::string piece);                  // sends the piece again and again
Play streaming(std::vector<std::string> pieces);  // sends each piece separately
Play stalling(std::vector<std::string> pieces);   // like streaming(), but never ends

// A port that refuses every connection, or that answers each one with these bytes, whatever was requested.
// With `takes_second`, it also takes a second request on the same connection, and closes that unanswered.
class RawPort {
  public:
    explicit RawPort(std::optional<std::string> bytes, bool takes_second = false);
    ~RawPort();
    std::string address() const;
    int taken() const { return taken_; }  // number of requests

  private:
    void serve();
    base::Descriptor socket_;
    std::string bytes_;
    const bool takes_second_;
    std::atomic<int> taken_ = 0;
    std::jthread thread_;
};

}  // namespace standins
