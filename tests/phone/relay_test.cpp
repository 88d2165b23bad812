#include <fmt/format.h>
#include <gmock/gmock.h>

#include "base/text.h"
#include "flows/end_to_end.h"
#include "net/server.h"
#include "net/web_socket.h"
#include "phone/free_port.h"
#include "phone/relay/bounded_thread_pool.h"
#include "phone/relay/relayed_request.h"
#include "platform/line_reader.h"
#include "runs/test_profile.h"
#include "standins/redirects.h"
#include "wait_until.h"

using testing::HasSubstr;
using testing::Not;

namespace {

// The stand-in for the relay service, which logs every message that passes through it.
struct RelayService {
    explicit RelayService(const platform::Environment& settings = {}) {
        platform::Program program{.arguments = {"node", TEST_FILES "/relay/relay.mjs"}};
        program.environment = platform::app_environment();
        program.environment->insert(settings.begin(), settings.end());
        (*program.environment)["LOG"] = folder.path / "seen";
        process.emplace(program);
        platform::LineReader reader{process->output(), 1000};
        std::string_view line;
        reader.next(line, std::chrono::minutes{1});
        address = line;
        standins::redirect("relay", address);
    }
    std::string seen() const { return base::read_file(folder.path / "seen", 256 << 20); }

    const TestFolder folder;
    std::optional<platform::Child> process;
    std::string address;
};

class RelayedPhone : public EndToEndTest {
  protected:
    Json act(const std::string& action, const Json& payload = Json::object()) {
        return tavrel->call("mobile_action", {{"action", action}, {"payload", payload}});
    }
    void enable_relay() {
        open_tavrel();
        act("enable", {{"on", true}, {"port", free_port()}});
        act("relay", {{"on", true}});
    }
    void wait_for_connection() {
        wait_until([&] { return act("status")["relay"]["status"]["connected"] == true; }, "the connection");
    }
    void pair() {
        const Json code = act("pairCode", {{"via", "relay"}, {"lang", "de"}});
        link = code["link"];
        EXPECT_THAT(link, testing::EndsWith("&pair=" + code["code"].get<std::string>() + "&lang=de"));
        EXPECT_THAT(request_by_phone("GET", "/api/state"), HasSubstr("401"));
        const std::string answer =
            request_by_phone("POST", "/api/pair", {{"code", code["code"]}, {"name", "Ann's phone"}});
        ASSERT_THAT(answer, HasSubstr("200 {\"token\":"));
        token = Json::parse(answer.substr(4))["token"];
    }
    // Sends a request with relay/phone.mjs. Returns status and body.
    std::string request_by_phone(const std::string& method, const std::string& path,
                                 const Json& body = nullptr) {
        platform::Program program{.arguments = {"node", "--experimental-websocket",
                                                TEST_FILES "/relay/phone.mjs", link, method, path,
                                                body.is_null() ? "" : body.dump()}};
        program.environment = platform::app_environment();
        if (!token.empty()) (*program.environment)["TOKEN"] = token;
        const platform::Outcome outcome = platform::run_program(program);
        return outcome.output + outcome.errors;
    }

    RelayService relay;
    std::string link, token;
};

TEST_F(RelayedPhone, ApprovesARunAndLosesAccessWhenRemoved) {
    enable_relay();
    wait_for_connection();
    pair();
    connect_claude();
    script_claude(answer_with("The shop is open"));
    const std::string chat = chat_with("ann", {{"autoApprove", false}});
    const Json task = send_message(chat, "ann", "Open the shop");
    const Json waiting = Json::parse(request_by_phone("GET", "/api/state").substr(4))["approvals"][0];
    const Json yes{{"taskId", task["id"]}, {"approve", true}, {"shown", waiting["approval"]["shown"]}};
    EXPECT_THAT(request_by_phone("POST", "/api/decide", yes), HasSubstr("200"));
    EXPECT_EQ(wait_for_end(task)["status"], "completed");
    EXPECT_THAT(request_by_phone("GET", "/api/chat?agent=ann&conversation=" + chat),
                HasSubstr("The shop is open"));

    net::send({.url = relay.address + "/trial/drop", .method = "POST"});
    wait_until([&] { return act("status")["relay"]["status"]["connected"] == false; }, "the disconnection");
    wait_for_connection();
    EXPECT_THAT(request_by_phone("GET", "/api/state"), HasSubstr("200"));
    tavrel->finish();
    open_tavrel();
    wait_for_connection();
    EXPECT_THAT(request_by_phone("GET", "/api/state"), HasSubstr("200"));

    const Json devices = act("status")["devices"];
    ASSERT_EQ(devices.size(), 1);
    EXPECT_EQ(act("revoke", {{"id", devices[0]["id"]}}), Json::array());
    EXPECT_THAT(request_by_phone("GET", "/api/state"), HasSubstr("401"));
    for (const std::string& secret :
         {token, std::string{"Ann's phone"}, std::string{"/api/"}, std::string{"The shop is open"}})
        EXPECT_EQ(relay.seen().find(secret), std::string::npos) << secret;

    EXPECT_FALSE(act("relayReset")["relay"]);
    EXPECT_THAT(request_by_phone("GET", "/api/state"), HasSubstr("does not let this phone in"));
}

TEST_F(RelayedPhone, StaysRemovedAfterABackupIsRestored) {
    enable_relay();
    wait_for_connection();
    pair();
    call_workspace("backup");
    const std::string copy = call_workspace("backups")[0]["filename"];
    act("revoke", {{"id", act("status")["devices"][0]["id"]}});
    const Json preview = call_workspace("previewBackup", {{"filename", copy}});
    call_workspace("restoreBackup", {{"confirmed", true}, {"filename", copy}, {"token", preview["token"]}});
    const Json status = act("status");
    EXPECT_EQ(status["devices"], Json::array());
    EXPECT_FALSE(status["enabled"]);
    EXPECT_FALSE(status["relay"]["status"]["running"]);
}

TEST_F(RelayedPhone, RetriesAnUnreachableRelay) {
    relay.process.reset();
    enable_relay();
    wait_until([&] { return act("status")["relay"]["status"]["error"] != ""; }, "the failure");
    const Json status = act("status")["relay"]["status"];
    EXPECT_THAT(status["error"].get<std::string>(), testing::StartsWith("Relay unreachable: "));
    EXPECT_TRUE(status["running"]);
    act("enable", {{"on", false}});
    EXPECT_FALSE(act("status")["relay"]["status"]["running"]);
}

TEST(RejectingRelay, IsReportedImmediately) {
    const net::Server relay{{{"", "/*", [](const auto&) { return net::ServerResponse{.status = 403}; }}}};
    const auto start = std::chrono::steady_clock::now();
    EXPECT_ANY_THROW(net::open_web_socket({.url = fmt::format("ws://127.0.0.1:{}/", relay.port())}));
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds{7});
}

// The certificate is valid for "localhost" only, and only programs that find it in SSL_CERT_FILE trust it.
TEST(SecureRelay, NeedsAValidCertificate) {
    const TestFolder folder;
    const std::string certificate = folder.path / "certificate", key = folder.path / "key";
    ASSERT_EQ(
        platform::run_program(
            {.arguments = {"openssl", "req", "-x509", "-nodes", "-newkey", "rsa:2048", "-subj", "/CN=relay",
                           "-addext", "subjectAltName=DNS:localhost", "-keyout", key, "-out", certificate}})
            .status,
        0);
    const RelayService relay{{{"CERT", certificate}, {"KEY", key}}};
    const std::string by_name = base::replace_all(relay.address, "127.0.0.1", "localhost");
    const std::tuple<std::string, std::string, bool> cases[] = {
        {by_name, certificate, true}, {by_name, "", false}, {relay.address, certificate, false}};
    for (const auto& [address, trusted, is_accepted] : cases) {
        standins::redirect("relay", address);
        HeadlessApp tavrel{{.environment = {{"SSL_CERT_FILE", trusted}}}};
        const auto act = [&](const char* action, const Json& payload) {
            return tavrel.call("mobile_action", {{"action", action}, {"payload", payload}});
        };
        act("enable", {{"on", true}, {"port", free_port()}});
        act("relay", {{"on", true}});
        Json status;
        wait_until(
            [&] {
                status = act("status", nullptr)["relay"]["status"];
                return status["connected"] == true || status["error"] != "";
            },
            "a connection or an error");
        EXPECT_EQ(status["connected"], is_accepted) << address << trusted << status;
    }
}

TEST(RelayedRequests, ReachOnlyAllowedPaths) {
    net::ServerRequest received;
    const phone::RequestHandler handler = [&](const net::ServerRequest& request) {
        received = request;
        received.body = request.body_reader->read_all(100, std::chrono::seconds{1}).value();
        return std::optional{net::make_response("text/plain", "fine")};
    };
    const auto ask = [&](const Json& request) {
        return Json::parse(phone::answer_relayed_request(handler, request, {}));
    };
    EXPECT_EQ(
        ask({{"id", 5},
             {"m", "POST"},
             {"p", "/api/a%20b?c=d"},
             {"b", "aGk"},
             {"h", {{"authorization", "Bearer x"}, {"host", "x"}, {"x-file-name", std::string(1000, 'x')}}}}),
        (Json{{"id", 5}, {"s", 200}, {"ty", "text/plain"}, {"b", "ZmluZQ"}}));
    EXPECT_EQ(received.target, "/api/a%20b?c=d");
    EXPECT_EQ(received.parameter("c"), "d");
    EXPECT_EQ(received.body, "hi");
    EXPECT_EQ(received.headers, (net::Headers{{"authorization", "Bearer x"}}));

    const std::pair<Json, int> cases[] = {
        {{{"p", "/api"}}, 404},
        {{{"p", "/"}}, 404},
        {{{"p", "/API/x"}}, 404},
        {{{"p", "/api/../x"}}, 404},
        {{{"p", "/api/%2e%2E/x"}}, 404},
        {{{"p", "/avatars/a\\b"}}, 404},
        {{{"p", "/api/" + std::string(1995, 'x')}}, 404},
        {{{"p", "/api/" + std::string(1994, 'x')}}, 200},
        {{{"p", "/api/"}, {"b", "a+b"}}, 400},
        {{{"p", "/api/"}, {"h", {{"authorization", "a\r\nb"}}}}, 502},
        {nullptr, 404},
    };
    for (const auto& [request, status] : cases)
        EXPECT_EQ(ask(request)["s"], status) << request;
}

}  // namespace
