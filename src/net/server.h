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

// The rest of a request whose head has come, for routes that first look at that.
class Arriving {
  public:
    // The next piece of the body, until the next call; empty at its end. Fails when it breaks off.
    virtual std::string_view read() = 0;
    // All of the body; nothing when it is longer, breaks off or takes more time.
    virtual std::optional<std::string> read_all(std::size_t most, std::chrono::milliseconds time) = 0;
    // Whoever sent this is known, and keeps its place when others want one.
    virtual void trust() = 0;

  protected:
    ~Arriving() = default;
};

struct Incoming {
    std::string method;
    std::string target;  // as it came
    std::string path;    // decoded, without the query
    std::string query;   // as it came
    Headers headers;
    std::string body;
    Arriving* rest = nullptr;  // instead of the body, where the route wants it so
    std::string peer;          // the IP address it came from
    std::stop_token stop;      // the server ends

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
    // For whoever sends much: waits until at most so many bytes are still unsent. False once it has ended.
    virtual bool wait_for_room(std::size_t unsent) = 0;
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
    bool reads_itself = false;  // `run` begins with the head alone, see Incoming::rest
};

// Serves the first route that fits until it is destroyed, each connection on a thread of its own.
class Server {
  public:
    struct Options {
        std::string address = "127.0.0.1";
        int port = 0;                                 // 0: one that is free
        std::chrono::milliseconds patience{30'000};   // for a client that is in the middle of something
        std::chrono::milliseconds head_time{10'000};  // for the whole head of a request, once it began
        std::size_t connections = 200;
        // Whoever comes when all places are taken gets that of the client which was quiet the longest and is
        // not trusted; else they wait.
        bool makes_room = false;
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
