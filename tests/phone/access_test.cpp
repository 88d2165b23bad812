#include <csignal>
#include <gmock/gmock.h>
#include <sys/wait.h>
#include <unistd.h>

#include "app/headless.h"
#include "net/http.h"
#include "phone/free_port.h"
#include "phone/qr_code.h"
#include "phone/tailscale.h"
#include "runs/test_profile.h"
#include "store/records.h"
#include "wait_until.h"

using testing::HasSubstr;

namespace {

// Stand-in for the tailscale program, with certificates. It records its arguments.
struct Tailscale {
    Tailscale() {
        base::write_file(folder.path / "tailscale",
                         "#!/bin/sh\n"
                         "echo \"$*\" >> \"$0.told\"\n"
                         "[ $1 = status ] && echo '{\"Self\": {\"DNSName\": \"box.tail.example.\"}, "
                         "\"CertDomains\": [\"box.tail.example\"]}'\n"
                         "exit 0\n",
                         0700);
    }
    std::string search_path() const { return folder.path.string() + ":/usr/bin:/bin"; }
    std::string calls() const {
        const auto file = folder.path / "tailscale.told";
        return std::filesystem::exists(file) ? base::read_file(file, 10'000) : "";
    }
    const TestFolder folder;
};

class TailscaleProxy : public testing::Test {
  protected:
    TailscaleProxy() { ::setenv("PATH", tailscale.search_path().c_str(), 1); }
    ~TailscaleProxy() { ::setenv("PATH", before.c_str(), 1); }

    const std::string before = ::getenv("PATH");
    const Tailscale tailscale;
};

TEST_F(TailscaleProxy, IsPublishedUntilItIsStopped) {
    phone::TailscaleProxy proxy;
    EXPECT_EQ(proxy.publish_tailscale_https(7731), "https://box.tail.example:8443");
    EXPECT_TRUE(proxy.has_certificates());  // cached, since a call takes long if Tailscale hangs
    EXPECT_EQ(tailscale.calls(), "status --json\nserve --bg --https=8443 http://127.0.0.1:7731\n");
    EXPECT_TRUE(proxy.stop());
    EXPECT_THAT(tailscale.calls(), testing::EndsWith("\nserve --https=8443 off\n"));
    EXPECT_FALSE(proxy.stop());
}

// Otherwise Tailscale would lead phones to the next program that takes the port.
TEST_F(TailscaleProxy, StopsWhenTheAppIsKilled) {
    const pid_t tavrel = ::fork();
    if (tavrel == 0) {
        phone::TailscaleProxy proxy;
        proxy.publish_tailscale_https(7731);
        ::pause();
    }
    wait_until([&] { return tailscale.calls().find("serve --bg") != std::string::npos; },
               "the Tailscale proxy");
    ::kill(tavrel, SIGKILL);
    ::waitpid(tavrel, nullptr, 0);
    wait_until([&] { return tailscale.calls().ends_with("serve --https=8443 off\n"); },
               "the end of the Tailscale proxy");
}

class PhoneAccess : public testing::Test {
  protected:
    void open_tavrel() {
        tavrel = std::make_unique<HeadlessApp>(
            HeadlessApp::Settings{.home = home.path, .environment = {{"PATH", tailscale.search_path()}}});
    }
    Json act(const std::string& action, const Json& payload = Json::object()) {
        return tavrel->call("mobile_action", {{"action", action}, {"payload", payload}});
    }
    int status_of_page(int port) {
        try {
            return net::send({.url = "http://127.0.0.1:" + std::to_string(port) + "/api/state"}).status;
        } catch (const net::HttpFailure&) {
            return 0;
        }
    }

    const TestFolder home;
    const Tailscale tailscale;
    std::unique_ptr<HeadlessApp> tavrel;
};

TEST_F(PhoneAccess, KeepsItsSettingsAcrossARestart) {
    open_tavrel();
    EXPECT_FALSE(act("status")["enabled"]);
    EXPECT_EQ(tavrel->error_from("mobile_action", {{"action", "pairCode"}, {"payload", nullptr}}),
              "Switch phone access on first");
    const int first = free_port();
    EXPECT_EQ(act("enable", {{"on", true}, {"port", first}})["port"], first);
    EXPECT_EQ(status_of_page(first), 401);
    const int second = free_port();
    act("enable", {{"on", true}, {"port", second}});
    EXPECT_EQ(status_of_page(second), 401);
    wait_until([&] { return status_of_page(first) == 0; }, "the end of the first server");

    tavrel->finish();
    open_tavrel();
    wait_until([&] { return status_of_page(second) == 401; }, "the server after the start");
    act("enable", {{"on", false}});
    wait_until([&] { return status_of_page(second) == 0; }, "the end of the server");
    EXPECT_EQ(act("status")["port"], second);
}

TEST_F(PhoneAccess, RevokesThePairingCodeWhenSwitchedOff) {
    open_tavrel();
    const int port = free_port();
    act("enable", {{"on", true}, {"port", port}});
    act("relay", {{"on", true}});
    const Json code = act("pairCode", {{"via", "relay"}})["code"];
    act("enable", {{"on", false}});
    act("enable", {{"on", true}});
    const net::Response answer = net::send({.url = "http://127.0.0.1:" + std::to_string(port) + "/api/pair",
                                            .method = "POST",
                                            .body = base::serialize_json({{"code", code}})});
    EXPECT_EQ(answer.status, 403);
}

TEST_F(PhoneAccess, ReportsThatItsPortIsInUse) {
    open_tavrel();
    const int port = free_port();
    act("enable", {{"on", true}, {"port", port}});
    EXPECT_EQ(act("status")["problem"], nullptr);
    tavrel->finish();
    {
        const net::Server other{{}, {.address = "0.0.0.0", .port = port}};
        open_tavrel();
        const std::string problem = "Port " + std::to_string(port) + " is in use; choose another";
        wait_until([&] { return act("status")["problem"] == problem; }, "the port conflict");
    }
    act("enable", {{"on", true}});
    EXPECT_EQ(act("status")["problem"], nullptr);
}

TEST_F(PhoneAccess, PublishesThroughTailscaleAgainAfterARestart) {
    open_tavrel();
    act("enable", {{"on", true}, {"port", free_port()}});
    tavrel->finish();
    {
        ::setenv("HOME", home.path.c_str(), 1);
        store::Workspace workspace{tavrel->folder() / "workspace.sqlite3"};
        store::save_record(*workspace.lock(), store::Table::settings,
                           {{"id", "mobile-tailscale"}, {"open", false}});
    }
    open_tavrel();
    wait_until([&] { return tailscale.calls().find("serve --bg") != std::string::npos; },
               "the Tailscale proxy");
    tavrel->finish();
    EXPECT_THAT(tailscale.calls(), testing::EndsWith("serve --https=8443 off\n"));
}

// Renders the QR code from its SVG and decodes it.
std::string read_code(const std::string& svg) {
    int width = 0;
    std::sscanf(svg.substr(svg.find(" width=")).c_str(), " width=\"%d\"", &width);
    std::string pixels(static_cast<std::size_t>(width) * static_cast<std::size_t>(width), '\xFF');
    int left = 0, top = 0, side = 0;
    for (auto at = svg.find('M'); at != std::string::npos; at = svg.find('M', at + 1)) {
        std::sscanf(svg.c_str() + at, "M%d %dh%d", &left, &top, &side);
        for (int y = top; y < top + side; ++y)
            std::fill_n(pixels.begin() + y * width + left, side, '\0');
    }
    const TestFolder folder;
    const std::string size = std::to_string(width);
    base::write_file(folder.path / "code.pgm", "P5\n" + size + " " + size + "\n255\n" + pixels);
    const auto outcome = platform::run_program(
        {.arguments = {"zbarimg", "--quiet", "--raw", (folder.path / "code.pgm").string()}});
    return outcome.output;
}

TEST(PairingQrCode, CanBeDecoded) {
    const std::string link = "https://box.tail.example:8443/#pair=ABCDEFGH&lang=cs";
    EXPECT_EQ(read_code(phone::render_pairing_qr(link)), link + "\n");
    EXPECT_THAT(phone::render_pairing_qr("a"),
                HasSubstr(R"(width="232" height="232" viewBox="0 0 232 232")"));
    EXPECT_EQ(phone::render_pairing_qr(std::string(3000, 'x')), "");
}

}  // namespace
