#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "net/http.h"

namespace net {

struct Incoming {
    std::string method;
    std::string path;   // decoded, without the query
    std::string query;  // as it came
    Headers headers;
    std::string body;
    std::string peer;      // the IP address it came from
    std::stop_token stop;  // the server ends

    std::string_view header(std::string_view name) const { return net::header(headers, name); }
    std::optional<std::string> parameter(std::string_view name) const;  // of the query, decoded
};

// The body of an answer that is sent as it comes into being. Callable from any thread.
class Stream {
  public:
    virtual bool write(std::string_view bytes) = 0;                 // false: the client is gone
    bool event(std::string_view data, std::string_view name = {});  // a server-sent event

  protected:
    ~Stream() = default;
};

// Messages of both directions. send() may be called from any thread and does not wait for the client.
class WebSocket {
  public:
    virtual void send(std::string message) = 0;
    virtual std::optional<std::string> receive() = 0;  // waits; nothing once the connection has ended
    virtual void close() = 0;

  protected:
    ~WebSocket() = default;
};

struct Answer {
    int status = 200;
    Headers headers;
    std::string body;
    // Instead of a body: the answer lasts as long as the function runs.
    std::function<void(Stream&)> stream;
    std::optional<std::uint64_t> length;   // of what it writes, if that is known before
    std::function<void(WebSocket&)> talk;  // for a request that asks for a WebSocket
};
Answer answer(std::string_view type, std::string body, int status = 200);

struct Route {
    std::string method;  // empty: any
    std::string path;    // "/api/state", or "/assets/*" for all that begin so
    std::function<Answer(const Incoming&)>
        run;  // on the thread of its connection; what it throws answers 500
    std::size_t most_body = 1 << 20;
};

// Serves the first route that fits until it is destroyed, each connection on a thread of its own.
class Server {
  public:
    struct Options {
        std::string address = "127.0.0.1";
        int port = 0;                                // 0: one that is free
        std::chrono::milliseconds patience{30'000};  // for a client that is in the middle of something
        std::size_t connections = 200;
        bool this_user_only = false;  // whoever else connects is cut off before a word is read
    };
    explicit Server(std::vector<Route> routes) : Server(std::move(routes), Options{}) {}
    Server(std::vector<Route> routes, const Options& options);  // fails when the port is taken
    ~Server();  // ends streams and sockets, and waits for the functions that run
    int port() const;

  private:
    struct State;
    std::unique_ptr<State> state_;
};

}  // namespace net
