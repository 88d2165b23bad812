// A small program with the real window, for tests and benchmarks: window-trial FOLDER. It does what the
// page's calls say, and reports on standard output when a page was loaded and when the window was closed.
// WebKitWebDriver can control it.
#include <iostream>
#include <thread>
#include <unistd.h>

#include "app/window/window.h"
#include "base/failure.h"
#include "base/files.h"
#include "base/json.h"

namespace {

void print_line(const char* what) {
    std::cout << what << std::endl;
}

class Trial : public window::Host {
  public:
    Trial(window::Window& window, std::filesystem::path folder)
        : window_(window), folder_(std::move(folder)) {}

    void call(std::string command, std::string arguments,
              std::function<void(window::CallResult)> reply) override {
        if (command == "app_version") return reply({"\"0.2.98\""});
        if (command == "echo") return reply({std::move(arguments)});
        if (command == "emit") {
            const auto given = base::parse_json(arguments).value_or(Json{});
            for (const auto& number : base::array(given, "payloads"))
                window_.emit("trial", number.dump());
            return reply({"null"});
        }
        if (command == "keep") {
            base::write_file(folder_ / "kept", arguments);
            return reply({"null"});
        }
        if (command == "close")
            return window_.request_close([this] { base::write_file(folder_ / "closes", "yes"); });
        reply({"Command " + command + " not found", true});
    }

    std::optional<assets::Response> file(std::string_view path) override {
        while (path == "/endless") {  // the page can count these events
            window_.emit("trial", "1");
            std::this_thread::sleep_for(std::chrono::milliseconds{10});
        }
        if (path != "/picture") return std::nullopt;
        constexpr std::string_view drawing =
            R"(<svg xmlns="http://www.w3.org/2000/svg" width="7" height="5"></svg>)";
        return assets::Response{.type = "image/svg+xml", .body = std::string{drawing}};
    }

    void page_loaded() override { print_line("page loaded"); }

  private:
    window::Window& window_;
    std::filesystem::path folder_;
};

}  // namespace

int main(int count, char** arguments) {
    if (count != 2) return 2;
    try {
        window::Window window{{.folder = arguments[1], .automation = true}};
        Trial host{window, arguments[1]};
        const bool is_over = window.run(host);
        print_line("window closed");
        if (!is_over) ::_exit(0);
        return 0;
    } catch (const std::exception& failure) {
        std::cerr << failure.what() << '\n';
        return 1;
    }
}
