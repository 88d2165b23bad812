#include "driver.h"

#include <csignal>
#include <fstream>
#include <netinet/in.h>
#include <sys/socket.h>
#include <thread>

#include "base/failure.h"
#include "base/files.h"
#include "net/http.h"
#include "platform/folders.h"
#include "platform/line_reader.h"

using namespace std::chrono_literals;

namespace driver {
namespace {

// Reserves a free port for WebKitWebDriver, which has to be given one. Only a program that shares the port
// can listen on it.
base::Descriptor reserve_port() {
    base::Descriptor socket{::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)};
    const int yes = 1;
    const sockaddr_in address{
        .sin_family = AF_INET, .sin_port = 0, .sin_addr = {htonl(INADDR_LOOPBACK)}, .sin_zero = {}};
    if (setsockopt(socket.get(), SOL_SOCKET, SO_REUSEADDR, &yes, sizeof yes) != 0 ||
        bind(socket.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0)
        throw Failure{"no free port"};
    return socket;
}

std::string port_of(const base::Descriptor& socket) {
    sockaddr_in address{};
    socklen_t size = sizeof address;
    getsockname(socket.get(), reinterpret_cast<sockaddr*>(&address), &size);
    return std::to_string(ntohs(address.sin_port));
}

platform::Environment with(platform::Environment environment, const platform::Environment& more) {
    for (const auto& [name, value] : more)
        environment[name] = value;
    return environment;
}

}  // namespace

std::vector<int> processes_below(int process) {
    const auto id = std::to_string(process);
    std::ifstream children{"/proc/" + id + "/task/" + id + "/children"};
    std::vector<int> all;
    for (int child; children >> child;) {
        all.push_back(child);
        for (const int grandchild : processes_below(child))
            all.push_back(grandchild);
    }
    return all;
}

std::string process_name(int process) {
    std::ifstream file{"/proc/" + std::to_string(process) + "/comm"};
    std::string name;
    std::getline(file, name);
    return name;
}

bool Screen::is_installed() {
    return platform::find_program("Xvfb").has_value();
}

Screen::Screen()
    : server_({.arguments = {"Xvfb", "-displayfd", "1", "-screen", "0", "1440x960x24", "-nolisten", "tcp"}}) {
    platform::LineReader reader{server_.output(), 100};
    std::string_view number;
    if (reader.next(number, 60s) != platform::LineReader::line) throw Failure{"Xvfb did not start"};
    display_ = ":" + std::string{number};
}

platform::Environment Screen::environment() const {
    auto environment = platform::app_environment();
    environment["DISPLAY"] = display_;
    environment["GDK_BACKEND"] = "x11";
    environment["NO_AT_BRIDGE"] = "1";
    environment["DBUS_SESSION_BUS_ADDRESS"] = "disabled:";
    return environment;
}

bool Page::is_installed() {
    return platform::find_program("WebKitWebDriver").has_value();
}

Page::Page(const Screen& screen, const std::filesystem::path& program, const std::filesystem::path& folder,
           const platform::Environment& more)
    : port_(reserve_port()),
      address_("http://127.0.0.1:" + port_of(port_)),
      server_({.arguments = {"WebKitWebDriver", "--port=" + port_of(port_)},
               .environment = with(screen.environment(), more)}) {
    const Json options{{"binary", program.string()}, {"args", {folder.string()}}};
    const Json capabilities{{"capabilities", {{"alwaysMatch", {{"webkitgtk:browserOptions", options}}}}}};
    for (int tries = 600;; --tries) {
        try {
            ask("GET", "/status");
            break;
        } catch (const net::HttpFailure&) {
            if (tries == 0) throw;
            std::this_thread::sleep_for(50ms);
        }
    }
    const auto session = ask("POST", "/session", capabilities);
    address_ += "/session/" + std::string{base::text(session, "sessionId")};
    ask("POST", "/timeouts", {{"script", 60'000}, {"implicit", 60'000}});
}

Json Page::ask(const char* method, const std::string& path, const Json& body) {
    const auto response = net::send({.url = address_ + path,
                                     .method = method,
                                     .headers = {{"Content-Type", "application/json"}},
                                     .body = body.is_null() ? "" : body.dump(),
                                     .timeout = 100s,
                                     .max_bytes = 256 << 20});
    const auto answer = base::parse_json(response.body).value_or(Json{});
    if (!response.is_success()) throw Failure{std::string{path} + ": " + response.body};
    return base::member(answer, "value");
}

Json Page::run(const std::string& body, const Json& arguments) {
    const auto script =
        "const done = arguments[arguments.length - 1];"
        "(async (...given) => {" +
        body + "})(...arguments).then(done, (failure) => done('failed: ' + (failure.message ?? failure)));";
    return ask("POST", "/execute/async", {{"script", script}, {"args", arguments}});
}

void Page::act(const char* by, const std::string& what, const char* action, const Json& how) {
    const auto end = std::chrono::steady_clock::now() + 60s;
    for (;;) {
        try {
            const auto element = ask("POST", "/element", {{"using", by}, {"value", what}});
            if (action) ask("POST", "/element/" + element.begin()->get<std::string>() + action, how);
            return;
        } catch (const Failure& failure) {
            // The page has just replaced the element.
            const bool was_redrawn =
                std::string_view{failure.what()}.find("stale element") != std::string::npos;
            if (was_redrawn && std::chrono::steady_clock::now() < end) continue;
            throw Failure{what + " was waited for on a page with: " +
                          run("return document.body.innerText.slice(0, 2000)").dump()};
        }
    }
}

void Page::click(const std::string& selector) {
    act("css selector", selector, "/click", Json::object());
}

void Page::press(const std::string& button) {
    act("xpath", "//button[normalize-space()='" + button + "']", "/click", Json::object());
}

void Page::type(const std::string& selector, const std::string& text) {
    act("css selector", selector, "/value", {{"text", text}});
}

void Page::wait_for(const std::string& text) {
    act("xpath", "//*[contains(text(), '" + text + "')]", nullptr, nullptr);
}

void Page::close() {
    const auto processes = processes_below(server_.id());
    try {
        run("await window.webkit.messageHandlers.tavrel.postMessage({ command: 'close' })");
    } catch (const Failure&) {
        // The answer is lost when the page closes.
    }
    for (const int process : processes)
        while (kill(process, 0) == 0)
            std::this_thread::sleep_for(10ms);
}

}  // namespace driver
