#include "app/desktop.h"

#include <cstdio>
#include <unistd.h>

#include "app/access.h"
#include "app/assets/assets.h"
#include "app/bridge.h"
#include "app/second_start.h"
#include "app/window/window.h"
#include "base/failure.h"
#include "platform/opener.h"

namespace app {

namespace {

constexpr std::chrono::seconds patience_at_the_end{2};

class WindowDesktop : public platform::Desktop {
  public:
    explicit WindowDesktop(window::Window& window) : window_(window) {}

    bool open(const std::string& target) override { return platform::open_with_desktop(target); }
    bool reveal(const std::filesystem::path& item) override { return platform::show_in_file_manager(item); }
    void notify(const std::string& title, const std::string& body) override { window_.notify(title, body); }
    bool is_in_use() override { return window_.has_focus(); }

    std::vector<std::filesystem::path> choose(const platform::FileDialog& dialog) override {
        return window_.choose(dialog);
    }

  private:
    window::Window& window_;
};

class PageHost : public window::Host {
  public:
    explicit PageHost(Bridge& bridge) : bridge_(bridge) {}

    void call(std::string command, std::string arguments,
              std::function<void(window::Answer)> reply) override {
        const auto pass_on = [reply = std::move(reply)](Answer answer) {
            reply({.text = std::move(answer.text), .failed = answer.failed});
        };
        bridge_.call(assets::origin, main_window, command, std::move(arguments), pass_on);
    }

  private:
    Bridge& bridge_;
};

void show_window(Setup setup, bool automation) {
    window::Window window{{.title = setup.title, .folder = setup.folder, .automation = automation}};
    WindowDesktop desktop{window};
    const std::filesystem::path folder = setup.folder;
    const bool is_first = setup.lock.has_value();
    Session session{std::move(setup), desktop, [&](std::string_view name, const Json& payload) {
                        window.emit(std::string{name}, base::write_json(payload));
                    }};
    Bridge bridge{session};
    std::optional<SecondStarts> second_starts;
    if (is_first) second_starts.emplace(folder, [&] { return window.bring_to_front(); });
    PageHost page{bridge};
    window.run(page);
    second_starts.reset();  // whoever starts now gets a window of its own as soon as this run has ended
    // What is still at work then, ends with the process: the workspace takes no harm from that.
    if (!bridge.wait(patience_at_the_end)) ::_exit(0);
}

[[noreturn]] void stop(const char* occasion, const std::exception& failure) {
    std::fprintf(stderr, "%s: %s\n", occasion, failure.what());
    ::_exit(101);
}

}  // namespace

int run_desktop(bool automation) {
    std::optional<Setup> setup;
    try {
        setup = set_up();
    } catch (const std::exception& failure) {
        stop("Failed to setup app", failure);
    }
    if (!setup) return 0;
    try {
        show_window(std::move(*setup), automation);
    } catch (const std::exception& failure) {
        stop("Could not start Tavrel", failure);
    }
    return 0;
}

}  // namespace app
