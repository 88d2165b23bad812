#include "net/server.h"

#include <boost/asio/connect.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/read_until.hpp>
#include <boost/beast/core.hpp>
#include <boost/beast/websocket.hpp>
#include <fcntl.h>
#include <gmock/gmock.h>
#include <list>
#include <poll.h>

#include "base/files.h"
#include "net/served_file.h"

using namespace net;
namespace websocket = boost::beast::websocket;
using boost::asio::ip::tcp;

namespace {

std::string address(const Server& server) {
    return "http://127.0.0.1:" + std::to_string(server.port());
}

struct Client {
    explicit Client(const Server& server) : socket(context) {
        socket.next_layer().connect(
            {boost::asio::ip::make_address("127.0.0.1"), static_cast<std::uint16_t>(server.port())});
    }
    std::string read() {
        boost::beast::flat_buffer buffer;
        socket.read(buffer);
        return boost::beast::buffers_to_string(buffer.data());
    }
    boost::asio::io_context context;
    websocket::stream<tcp::socket> socket;
};

}  // namespace

TEST(Server, RoutesRequests) {
    const Server server{{
        {.method = "GET",
         .path = "/hello",
         .handler =
             [](const ServerRequest& request) {
                 return make_response("text/plain", "hello " + request.parameter("name").value_or("?"));
             }},
        {.method = "POST",
         .path = "/size",
         .handler =
             [](const ServerRequest& request) {
                 return make_response("text/plain", std::to_string(request.body.size()));
             },
         .max_body = 5000},
        {.method = "GET",
         .path = "/files/*",
         .handler = [](const ServerRequest& request) { return make_response("text/plain", request.path); }},
        {.method = "GET",
         .path = "/fails",
         .handler = [](const ServerRequest&) -> ServerResponse { throw Failure{"Choose a project"}; }},
    }};
    const struct {
        const char* method;
        const char* target;
        std::size_t body;
        int status;
        const char* answer;
    } cases[] = {
        {"GET", "/hello?a=b&name=J%C3%BA+lia", 0, 200, "hello Jú lia"},
        {"HEAD", "/hello", 0, 200, ""},
        {"POST", "/hello", 0, 405, "Method Not Allowed"},
        {"GET", "/none", 0, 404, "Not Found"},
        {"POST", "/size", 5000, 200, "5000"},
        {"POST", "/size", 5001, 413, "Payload Too Large"},
        {"POST", "/size", 50'000'000, 413, "Payload Too Large"},
        {"GET", "/files/a%20b/c", 0, 200, "/files/a b/c"},
        {"GET", "/fails", 0, 500, "Choose a project"},
    };
    for (const auto& [method, target, body, status, text] : cases) {
        const Response response =
            send({.url = address(server) + target, .method = method, .body = std::string(body, 'x')});
        EXPECT_EQ(response.status, status) << target;
        EXPECT_EQ(response.body, text) << target;
    }
}

TEST(Server, StreamsEvents) {
    const Server server{{{.method = "GET", .path = "/events", .handler = [](const ServerRequest&) {
                              return ServerResponse{.headers = {{"Content-Type", "text/event-stream"}},
                                                    .stream = [](Stream& stream) {
                                                        stream.event("one\ntwo", "news");
                                                        stream.event("three");
                                                    }};
                          }}}};
    EXPECT_EQ(send({.url = address(server) + "/events"}).body,
              "event: news\ndata: one\ndata: two\n\ndata: three\n\n");
}

TEST(Server, SendsTheRequestedRangeOfAFile) {
    const std::filesystem::path path = testing::TempDir() + "served-" + std::to_string(::getpid());
    std::string content(1'000'000, 'x');
    for (std::size_t i = 0; i < content.size(); ++i)
        content[i] = static_cast<char>('a' + i * i % 23);
    base::write_file(path, content);
    const Server server{{{.method = "GET", .path = "/file", .handler = [&](const ServerRequest& request) {
                              return serve_file(request, "video/mp4",
                                                base::Descriptor{::open(path.c_str(), O_RDONLY)});
                          }}}};
    const struct {
        const char* range;
        int status;
        std::size_t first, length;
        const char* said;
    } cases[] = {
        {"", 200, 0, 1'000'000, ""},
        {"bytes=0-", 206, 0, 1'000'000, "bytes 0-999999/1000000"},
        {"bytes=300000-", 206, 300'000, 700'000, "bytes 300000-999999/1000000"},
        {"bytes=5-9", 206, 5, 5, "bytes 5-9/1000000"},
        {"bytes=999990-18446744073709551615", 206, 999'990, 10, "bytes 999990-999999/1000000"},
        {"bytes=-20", 206, 999'980, 20, "bytes 999980-999999/1000000"},
        {"bytes=1000000-", 416, 0, 0, "bytes */1000000"},
        {"bytes=1-2,5-6", 200, 0, 1'000'000, ""},
        {"bytes=--5", 200, 0, 1'000'000, ""},
    };
    for (const auto& [range, status, first, length, said] : cases) {
        const Response response = send({.url = address(server) + "/file", .headers = {{"Range", range}}});
        EXPECT_EQ(response.status, status) << range;
        EXPECT_EQ(response.header("Content-Range"), said) << range;
        EXPECT_EQ(response.header("Content-Length"), std::to_string(length)) << range;
        EXPECT_TRUE(response.body == content.substr(first, length)) << range;
    }
    std::filesystem::remove(path);
}

TEST(Server, SendsAndReceivesWebSocketMessagesAtOnce) {
    const Server server{{{.method = "GET",
                          .path = "/talk",
                          .handler =
                              [](const ServerRequest&) {
                                  return ServerResponse{.on_web_socket = [](WebSocket& socket) {
                                      socket.send("welcome");
                                      while (const auto message = socket.receive())
                                          socket.send("you said " + *message);
                                  }};
                              },
                          .max_body = 10'000'000}}};
    Client client{server};
    client.socket.handshake("127.0.0.1", "/talk");
    EXPECT_EQ(client.read(), "welcome");
    for (int i = 0; i < 300; ++i)
        client.socket.write(boost::asio::buffer(std::to_string(i)));
    for (int i = 0; i < 300; ++i)
        ASSERT_EQ(client.read(), "you said " + std::to_string(i));
    client.socket.write(boost::asio::buffer(std::string(9'000'000, 'x')));
    EXPECT_EQ(client.read().size(), 9'000'009u);
    client.socket.close(websocket::close_code::normal);

    EXPECT_EQ(send({.url = address(server) + "/talk"}).status, 426);
}

TEST(Server, StopsWhileClientsAreConnected) {
    auto server = std::make_unique<Server>(
        std::vector<Route>{{.method = "GET", .path = "/talk", .handler = [](const ServerRequest&) {
                                return ServerResponse{.on_web_socket = [](WebSocket& socket) {
                                    socket.send("welcome");
                                    while (socket.receive()) {
                                    }
                                }};
                            }}});
    Client talking{*server}, idle{*server};
    talking.socket.handshake("127.0.0.1", "/talk");
    talking.read();
    server.reset();
    EXPECT_THROW(talking.read(), boost::system::system_error);
}

TEST(Server, RejectsOtherUsersIfRestrictedToThisOne) {
    const Server server{
        {{.method = "GET",
          .path = "/secret",
          .handler = [](const ServerRequest&) { return make_response("text/plain", "secret"); }}},
        {.this_user_only = true}};
    const auto ask = [&] { return send({.url = address(server) + "/secret"}).body; };
    EXPECT_EQ(ask(), "secret");
    if (::getuid() != 0) GTEST_SKIP() << "only root can connect as another user";
    std::optional<Client> somebody_else;
    ASSERT_EQ(::seteuid(65534), 0);
    somebody_else.emplace(server);
    ASSERT_EQ(::seteuid(0), 0);
    try {
        somebody_else->socket.handshake("127.0.0.1", "/secret");
        FAIL() << "the other user got an answer";
    } catch (const boost::system::system_error& failure) {
        EXPECT_NE(failure.code(), websocket::error::upgrade_declined);  // a declined upgrade is an answer
    }
}

namespace {

// Client that sends raw text and reads the answer up to a given end.
struct RawClient {
    explicit RawClient(const Server& server) : socket(context) {
        socket.connect(
            {boost::asio::ip::make_address("127.0.0.1"), static_cast<std::uint16_t>(server.port())});
    }
    void send(std::string_view text) { boost::asio::write(socket, boost::asio::buffer(text)); }
    std::string read_until(std::string_view end) {
        std::string response;
        boost::system::error_code error;
        boost::asio::read_until(socket, boost::asio::dynamic_buffer(response), end, error);
        return response;
    }
    boost::asio::io_context context;
    tcp::socket socket;
};

// Route that decides by the Authorization header before it reads the body, and answers with the body's size.
Route authorizing_route() {
    return {.path = "/*",
            .handler =
                [](const ServerRequest& request) {
                    if (request.header("Authorization") != "me")
                        return make_response("text/plain", "who?", 401);
                    request.body_reader->trust();
                    std::size_t size = 0;
                    for (auto piece = request.body_reader->read(); !piece.empty();
                         piece = request.body_reader->read())
                        size += piece.size();
                    return make_response("text/plain", request.target + " " + std::to_string(size) + ".");
                },
            .streams_body = true};
}

}  // namespace

TEST(Server, CanRespondBeforeTheBodyArrives) {
    const Server server{{authorizing_route()}};
    RawClient stranger{server};
    stranger.send("POST /a HTTP/1.1\r\nHost: x\r\nContent-Length: 100000000\r\n\r\n");
    EXPECT_THAT(stranger.read_until("who?"), testing::EndsWith("who?"));
    EXPECT_EQ(stranger.read_until("never"), "");  // nothing else was sent

    RawClient friendly{server};
    friendly.send(
        "POST /a%2Fb?c HTTP/1.1\r\nHost: x\r\nAuthorization: me\r\nExpect: 100-continue\r\n"
        "Transfer-Encoding: chunked\r\n\r\n");
    EXPECT_THAT(friendly.read_until("\r\n\r\n"), testing::HasSubstr("100 Continue"));
    friendly.send(
        "5\r\nhello\r\n3\r\nyou\r\n0\r\n\r\nGET /next HTTP/1.1\r\nHost: x\r\nAuthorization: me\r\n\r\n");
    const std::string response = friendly.read_until("/next 0.");
    EXPECT_THAT(response, testing::HasSubstr("/a%2Fb?c 8."));
    EXPECT_THAT(response, testing::EndsWith("/next 0."));

    const Request upload{.url = address(server) + "/file",
                         .method = "POST",
                         .headers = {{"Authorization", "me"}},
                         .body = std::string(30'000'000, 'x')};
    EXPECT_EQ(send(upload).body, "/file 30000000.");
}

TEST(Server, ClosesIdleConnectionsForNewClients) {
    const Server server{{authorizing_route()}, {.max_connections = 20, .closes_idle_connections = true}};
    RawClient known{server};
    constexpr std::string_view question = "GET /a HTTP/1.1\r\nHost: x\r\nAuthorization: me\r\n\r\n";
    known.send(question);
    known.read_until("/a 0.");
    std::list<RawClient> hostile;
    for (int i = 0; i < 60; ++i)
        hostile.emplace_back(server).send("POST /a HTTP/1.1\r\nContent-Le");
    EXPECT_EQ(send({.url = address(server) + "/b",
                    .headers = {{"Authorization", "me"}},
                    .timeout = std::chrono::seconds{9}})
                  .body,
              "/b 0.");
    known.send(question);
    EXPECT_THAT(known.read_until("/a 0."), testing::EndsWith("/a 0."));
}

TEST(Server, LimitsTheTimeForHeaders) {
    const Server server{{authorizing_route()}, {.header_timeout = std::chrono::milliseconds{200}}};
    RawClient slow{server};
    pollfd ending{slow.socket.native_handle(), POLLIN, 0};
    int said = 0;
    for (; said < 500 && ::poll(&ending, 1, 20) == 0; ++said)
        slow.send("x");
    EXPECT_LT(said, 500);
}
