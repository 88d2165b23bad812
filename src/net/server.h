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

// The body of a request, for routes that check the headers before it arrives (Route::streams_body).
class BodyReader {
  public:
    // Returns the next piece, valid until the next call; empty at the end. Throws if the body is incomplete.
    virtual std::string_view read() = 0;
    // Returns the whole body. nullopt if it is too long, incomplete or takes longer than `timeout`.
    virtual std::optional<std::string> read_all(std::size_t max_bytes, std::chrono::milliseconds timeout) = 0;
    // Marks the client as known: until its next request, its connection isn't closed to make room.
    virtual void trust() = 0;

  protected:
    ~BodyReader() = default;
};

struct ServerRequest {
    std::string method;
    std::string target;  // as received
    std::string path;    // decoded, without the query
    std::string query;   // as received
    Headers headers;
    std::string body;
    BodyReader* body_reader = nullptr;  // replaces `body` if Route::streams_body is set
    std::string peer;                   // IP address of the client
    std::stop_token stop;               // requested when the server ends

    std::string_view header(std::string_view name) const { return net::header(headers, name); }
    std::optional<std::string> parameter(std::string_view name) const;  // from the query, decoded
};

// A response body that is sent while it is produced. May be called from any thread.
class Stream {
  public:
    virtual bool write(std::string_view bytes) = 0;                 // false if the client is gone
    bool event(std::string_view data, std::string_view name = {});  // sends a server-sent event

  protected:
    ~Stream() = default;
};

// A WebSocket connection. send() may be called from any thread and doesn't wait for the other side.
class WebSocket {
  public:
    virtual void send(std::string message) = 0;
    // Waits until at most `unsent` bytes are left to send, for senders of much data. Returns false if the
    // connection has ended.
    virtual bool wait_for_capacity(std::size_t unsent) = 0;
    virtual std::optional<std::string> receive() = 0;  // waits; nullopt once the connection has ended
    virtual void close() = 0;

  protected:
    ~WebSocket() = default;
};

struct ServerResponse {
    int status = 200;
    Headers headers;
    std::string body;
    // Sends the body piece by piece, instead of `body`. The response ends when the function returns.
    std::function<void(Stream&)> stream;
    std::optional<std::uint64_t> length;  // of the stream, if known in advance
    // For WebSocket requests. The connection ends when it returns.
    std::function<void(WebSocket&)> on_web_socket;
};
ServerResponse make_response(std::string_view type, std::string body, int status = 200);

struct Route {
    std::string method;  // empty: any
    std::string path;    // "/api/state", or "/assets/*" for a prefix
    // Called on the connection's thread. Exceptions become status 500.
    std::function<ServerResponse(const ServerRequest&)> handler;
    std::size_t max_body = 1 << 20;
    bool streams_body = false;  // `handler` is called before the body is read, see ServerRequest::body_reader
};

// An HTTP server that runs until it is destroyed. Each connection has its own thread. A request goes to the
// first route that matches.
class Server {
  public:
    struct Options {
        std::string address = "127.0.0.1";
        int port = 0;                                  // 0: any free port
        std::chrono::milliseconds io_timeout{30'000};  // longest wait for the client to send or receive
        // For all headers of a request, from its first byte.
        std::chrono::milliseconds header_timeout{10'000};
        std::size_t max_connections = 200;
        // When all connections are in use, closes the untrusted one that has been quiet the longest to admit
        // a new client. Otherwise, new clients wait.
        bool closes_idle_connections = false;
        bool this_user_only = false;  // other users' connections are closed before anything is read
    };
    explicit Server(std::vector<Route> routes) : Server(std::move(routes), Options{}) {}
    Server(std::vector<Route> routes, const Options& options);  // fails if the port can't be used
    ~Server();  // ends all connections and waits for running functions
    int port() const;

  private:
    struct State;
    std::unique_ptr<State> state_;
};

}  // namespace net
