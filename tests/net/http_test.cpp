#include "net/http.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <thread>

#include "net/form.h"
#include "net/hosts.h"
#include "standins/redirects.h"
#include "standins/service.h"
#include "store/test_workspace.h"

using namespace net;
using namespace std::chrono_literals;
using standins::Service;

namespace {

std::string failure_of(const Request& request) {
    try {
        send(request);
        return "answered";
    } catch (const HttpFailure& failure) {
        return failure.what();
    }
}

}  // namespace

TEST(Http, SendsRequestsAndReturnsEveryStatus) {
    Service service;
    service.on("/echo", [](const ServerRequest& request) {
        return make_response("text/plain", request.method + " " + request.body,
                             request.method == "DELETE" ? 404 : 200);
    });
    const Response posted = send({.url = service.address() + "/echo?x=1",
                                  .method = "POST",
                                  .headers = {{"X-Api-Key", "k"}, {"Content-Type", "application/json"}},
                                  .body = std::string(100'000, 'b')});
    EXPECT_EQ(posted.body, "POST " + std::string(100'000, 'b'));
    EXPECT_EQ(posted.header("content-TYPE"), "text/plain");
    EXPECT_EQ(send({.url = service.address() + "/echo", .method = "DELETE"}).status, 404);
    EXPECT_EQ(send({.url = service.address() + "/echo", .method = "HEAD"}).body, "");

    const auto requests = service.requests();
    EXPECT_EQ(requests[0].query, "x=1");
    EXPECT_EQ(requests[0].header("x-api-key"), "k");
    EXPECT_EQ(requests[1].header("x-api-key"), "")
        << "the header of an earlier request must not be sent again";
    EXPECT_THROW(send({.url = service.address(), .headers = {{"A", "b\r\nC: d"}}}), Failure);
}

// Uses a host name that test redirects let through and that can't be resolved.
TEST(Http, UsesTheProxyOnlyWithoutADirectConnection) {
    const standins::RawPort proxy{"HTTP/1.1 204 No Content\r\nConnection: close\r\n\r\n"};
    Service service;
    ::setenv("http_proxy", proxy.address().c_str(), 1);
    EXPECT_EQ(send({.url = "http://localhost.invalid/a"}).status, 204);
    EXPECT_EQ(send({.url = service.address() + "/a"}).status, 404);
    // The laptop has left the company's network, so its proxy can't be reached.
    ::setenv("http_proxy", "http://127.0.0.1:1", 1);
    EXPECT_EQ(failure_of({.url = "http://localhost.invalid/a"}), "This address cannot be found");
    ::unsetenv("http_proxy");
    EXPECT_EQ(proxy.request_count(), 1);
    EXPECT_EQ(failure_of({.url = "http://localhost.invalid/a"}), "This address cannot be found");
}

TEST(Http, SendsAMultipartFormWithPartsOfFiles) {
    Service service;
    service.on("/upload",
               [](const ServerRequest& request) { return make_response("text/plain", request.body); });
    const TestFolder folder;
    const std::string film(3'000'000, 'f');
    base::write_file(folder.path / "film", "skipped" + film + "left out");
    const base::Descriptor file{::open((folder.path / "film").c_str(), O_RDONLY | O_CLOEXEC)};

    MultipartForm form;
    form.add("title", "Léto \"26\"");
    form.add_file("video", "a\"b.mp4", "video/mp4", {.file = file.get(), .offset = 7, .length = film.size()});
    Request request{.url = service.address() + "/upload", .method = "POST", .max_bytes = 4 << 20};
    std::move(form).apply_to(request);
    const std::string line = "--" + request.headers[0].second.substr(30);
    EXPECT_EQ(send(request).body,
              line + "\r\nContent-Disposition: form-data; name=\"title\"\r\n\r\nLéto \"26\"\r\n" + line +
                  "\r\nContent-Disposition: form-data; name=\"video\"; filename=\"a%22b.mp4\"\r\n"
                  "Content-Type: video/mp4\r\n\r\n" +
                  film + "\r\n" + line + "--\r\n");

    request.parts = {{.file = file.get(), .offset = 7, .length = film.size() + 100}};
    EXPECT_THROW(send(request), HttpFailure) << "the file is shorter than the declared part";
}

TEST(Http, PausesTheTimeoutWhileSending) {
    constexpr std::size_t megabytes = 40;
    const base::Descriptor port{::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)};
    sockaddr_in address{.sin_family = AF_INET, .sin_addr = {::htonl(INADDR_LOOPBACK)}};
    socklen_t length = sizeof address;
    ASSERT_EQ(::bind(port.get(), reinterpret_cast<sockaddr*>(&address), length), 0);
    ASSERT_EQ(::listen(port.get(), 2), 0);
    ::getsockname(port.get(), reinterpret_cast<sockaddr*>(&address), &length);
    const std::jthread slow_service{[&] {
        for (int visits = 0; visits < 2; ++visits) {
            const base::Descriptor visitor{::accept4(port.get(), nullptr, nullptr, SOCK_CLOEXEC)};
            std::string piece(1 << 20, '\0');
            for (std::size_t taken = 0; taken < megabytes << 20;) {
                const ssize_t count = ::recv(visitor.get(), piece.data(), piece.size(), MSG_WAITALL);
                if (count <= 0) break;
                taken += static_cast<std::size_t>(count);
                std::this_thread::sleep_for(20ms);
            }
            const std::string_view answer = "HTTP/1.1 200 OK\r\nContent-Length: 0\r\n\r\n";
            (void)::send(visitor.get(), answer.data(), answer.size(), MSG_NOSIGNAL);
        }
    }};

    Request film{.url = fmt::format("http://127.0.0.1:{}", ::ntohs(address.sin_port)), .method = "POST"};
    film.parts = {{std::string(megabytes << 20, 'f')}};
    film.timeout = 400ms;
    EXPECT_EQ(failure_of(film), "The service did not answer in time");
    film.timeout_excludes_sending = true;
    EXPECT_EQ(failure_of(film), "answered");
}

TEST(Http, FailsWithAMessageForEachReason) {
    Service service;
    service.on("/silent", standins::silent());
    service.on("/endless", standins::endless(std::string(10'000, 'x')));
    service.on("/stalling", standins::stalling({"x"}));
    const standins::RawPort refusing{std::nullopt}, closing{""};
    const standins::RawPort malformed{"Hello, who is there?\r\n\r\n"};
    const standins::RawPort cut_off{"HTTP/1.1 200 OK\r\nContent-Length: 100\r\n\r\nhalf"};
    const std::pair<Request, const char*> cases[] = {
        {{.url = service.address() + "/silent", .timeout = 1s}, "The service did not answer in time"},
        {{.url = service.address() + "/stalling", .idle_timeout = 50ms},
         "The service did not answer in time"},
        {{.url = service.address() + "/endless"}, "The answer of the service is too large"},
        {{.url = refusing.address()}, "The service cannot be reached"},
        {{.url = closing.address()}, "The service cannot be reached"},
        {{.url = malformed.address()}, "Invalid answer from the service"},
        {{.url = cut_off.address()}, "Invalid answer from the service"},
        {{.url = service.address(), .allowed_hosts = Request::public_only},
         "This address belongs to a private network"},
        {{.url = "http://localhost:1", .allowed_hosts = Request::public_only},
         "This address belongs to a private network"},
        {{.url = "file:///etc/passwd"}, "This is not a web address"},
        {{.url = "ftp://127.0.0.1/x"}, "This is not a web address"},
    };
    for (const auto& [request, sentence] : cases)
        EXPECT_EQ(failure_of(request), sentence) << request.url;
}

TEST(Http, StopsOnRequest) {
    Service service;
    service.on("/silent", standins::silent());
    std::stop_source stop;
    const std::jthread stopper{[&] {
        service.wait_for_request();
        stop.request_stop();
    }};
    EXPECT_EQ(failure_of({.url = service.address() + "/silent", .timeout = 1h, .stop = stop.get_token()}),
              "The request was stopped");
}

TEST(Http, PassesOnTheBodyAsItArrives) {
    Service service;
    service.on("/stream", standins::stalling({"one", "two", "three"}));
    std::string received;
    const Request request{.url = service.address() + "/stream", .on_data = [&](std::string_view piece) {
                              received += piece;
                              return received != "onetwothree";
                          }};
    EXPECT_EQ(send(request).status, 200);  // although the response never ends
    EXPECT_EQ(received, "onetwothree");

    service.on("/stream", {make_response("text/plain", "no such model", 400)});
    received.clear();
    EXPECT_EQ(send(request).body, "no such model");
    EXPECT_EQ(received, "");
    service.on("/stream", [](const ServerRequest&) {
        ServerResponse endless = standins::endless(std::string(10'000, 'x'))({});
        endless.status = 503;
        return endless;
    });
    EXPECT_EQ(send(request).status, 503);

    service.on("/stream", standins::streaming({"x"}));
    EXPECT_THROW(send({.url = request.url, .on_data = [](auto) -> bool { throw Failure{"full"}; }}), Failure);
}

TEST(Http, SendsNoSecretsToAnotherHostAfterARedirect) {
    Service first, second;
    const auto redirect_to = [](const std::string& location, int status) {
        return ServerResponse{.status = status, .headers = {{"Location", location}}};
    };
    first.on("/here", {redirect_to("/there", 302)});
    first.on("/there", {redirect_to(second.address() + "/end", 302)});
    first.on("/post", {redirect_to("/there", 303)});
    first.on("/keep", {redirect_to(second.address() + "/end", 307)});
    second.on("/end", {make_response("text/plain", "arrived")});

    const Headers headers{
        {"Authorization", "Bearer secret"}, {"X-Api-Key", "secret"}, {"Accept", "text/plain"}};
    const Response response = send({.url = first.address() + "/here", .headers = headers, .redirects = 2});
    EXPECT_EQ(response.body, "arrived");
    EXPECT_EQ(response.url, second.address() + "/end");
    EXPECT_EQ(first.requests()[1].header("x-api-key"), "secret");
    const ServerRequest arrived = second.requests()[0];
    EXPECT_EQ(arrived.header("accept"), "text/plain");
    for (const auto& [name, value] : arrived.headers)
        EXPECT_EQ(value.find("secret"), std::string::npos) << name;

    EXPECT_EQ(send({.url = first.address() + "/here", .redirects = 1}).status, 302);
    EXPECT_EQ(
        send({.url = first.address() + "/keep", .method = "POST", .body = "secret", .redirects = 5}).status,
        307);
    EXPECT_EQ(
        send({.url = first.address() + "/post", .method = "POST", .body = "secret", .redirects = 5}).status,
        200);
    EXPECT_EQ(second.requests().back().method, "GET");
    EXPECT_EQ(second.requests().back().body, "");
}

// If a reused connection breaks after the server has taken the request, libcurl would send it again.
TEST(Http, SendsRequestsWithoutRetryOnlyOnce) {
    const standins::RawPort port{"HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\nOK", true};
    const Request post{.url = port.address(), .method = "POST", .body = "buy", .no_retry = true};
    ASSERT_EQ(send({.url = port.address()}).status, 200);
    EXPECT_EQ(failure_of(post), "answered");
    EXPECT_EQ(port.request_count(), 2);
}

TEST(Http, TestsNeverLeaveThisMachine) {
    EXPECT_EQ(failure_of({.url = "https://example.com"}), "The service cannot be reached");
    Service service;
    service.on("/v1/models", Json{{"data", Json::array()}});
    standins::redirect(service_origin("openai-api"), service.address());
    const Response response = send({.url = std::string{service_origin("openai-api")} + "/v1/models"});
    EXPECT_EQ(response.status, 200);
    EXPECT_EQ(response.url, "https://api.openai.com/v1/models");
}
