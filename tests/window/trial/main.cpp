// The real window around a small program of its own: window-trial FOLDER. Reads commands from standard input,
// one a line, and writes what happens to standard output. WebKitWebDriver can drive it.
#include <iostream>
#include <thread>

#include "app/window/window.h"
#include "base/failure.h"
#include "base/json.h"

namespace {

void say(const Json& what) {
    std::cout << what.dump() + "\n" << std::flush;
}

struct Trial : window::Host {
    void call(std::string command, std::string arguments,
              std::function<void(window::Answer)> reply) override {
        if (command == "app_version") return reply({"\"0.2.98\""});
        if (command == "echo") return reply({arguments});
        reply({"Command " + command + " not found", true});
    }
    void page_loaded() override { say({{"page", "loaded"}}); }
};

void obey(window::Window& window, const std::string& line) {
    const auto order = base::read_json(line).value_or(Json{});
    const auto& what = base::text(order, "do");
    if (what == "emit")
        window.emit(std::string{base::text(order, "event")}, base::member(order, "payload").dump());
    if (what == "title") window.set_title(std::string{base::text(order, "title")});
    if (what == "front") window.bring_to_front();
    if (what == "reload") window.reload();
    if (what == "notify")
        window.notify(std::string{base::text(order, "title")}, std::string{base::text(order, "body")});
    if (what == "choose") {
        std::thread{[&window] {
            try {
                auto paths = Json::array();
                for (const auto& path : window.choose({.title = "Choose a file"}))
                    paths.push_back(path.string());
                say({{"chosen", paths}});
            } catch (const Failure& failure) {
                say({{"chosen", failure.what()}});
            }
        }}.detach();
    }
}

}  // namespace

int main(int count, char** arguments) {
    if (count != 2) return 2;
    try {
        window::Window window{{.folder = arguments[1], .automation = true}};
        std::thread{[&window] {
            for (std::string line; std::getline(std::cin, line);)
                obey(window, line);
            window.close();
        }}.detach();
        Trial host;
        window.run(host);
        say({{"window", "closed"}});
        std::_Exit(0);  // the reading thread may still wait for a line
    } catch (const std::exception& failure) {
        std::cerr << failure.what() << '\n';
        return 1;
    }
}
