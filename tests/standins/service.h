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

using Handler = std::function<net::ServerResponse(const net::ServerRequest&)>;

// A web service in the test's own process that plays scripted answers and records its requests.
class Service {
  public:
    Service();
    std::string address() const;  // "http://127.0.0.1:1234"

    // Sets the answers for a path, which may end in "*". The last call counts. Other paths get 404.
    void on(const std::string& path, Handler handler);
    // The answers are given in this order; the last one is repeated.
    void on(const std::string& path, std::vector<net::ServerResponse> answers);
    void on(const std::string& path, const Json& body) { on(path, {json(body)}); }

    // Gets each request before the scripted answers do, and may answer it itself.
    using Interceptor = std::function<std::optional<net::ServerResponse>(const net::ServerRequest&)>;
    void intercept(Interceptor interceptor);

    std::vector<net::ServerRequest> requests() const;
    net::ServerRequest wait_for_request(std::size_t number = 0);  // 0 is the first

    static net::ServerResponse json(const Json& body, int status = 200);

  private:
    net::ServerResponse answer(const net::ServerRequest& request);

    mutable std::mutex mutex_;
    std::condition_variable changed_;
    std::vector<std::pair<std::string, Handler>> handlers_;
    std::vector<net::ServerRequest> requests_;
    Interceptor interceptor_;
    net::Server server_;  // last, since its threads use the members above
};

Handler silent();                                    // accepts the request and never answers
Handler endless(std::string piece);                  // sends the piece again and again
Handler streaming(std::vector<std::string> pieces);  // sends each piece separately
Handler stalling(std::vector<std::string> pieces);   // like streaming(), but never ends

// A port that refuses every connection, or that answers each one with these bytes, whatever was requested.
// With `accepts_second`, it also takes a second request on the same connection, and closes that unanswered.
class RawPort {
  public:
    explicit RawPort(std::optional<std::string> bytes, bool accepts_second = false);
    ~RawPort();
    std::string address() const;
    int request_count() const { return request_count_; }  // number of requests

  private:
    void serve();
    base::Descriptor socket_;
    std::string bytes_;
    const bool accepts_second_;
    std::atomic<int> request_count_ = 0;
    std::jthread thread_;
};

}  // namespace standins
