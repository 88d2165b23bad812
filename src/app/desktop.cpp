#include "app/desktop.h"

#include <atomic>
#include <cstdio>
#include <fmt/core.h>
#include <thread>
#include <unistd.h>

#include "app/about.h"
#include "app/access.h"
#include "app/assets/assets.h"
#include "app/bridge.h"
#include "app/second_start.h"
#include "app/shown_files.h"
#include "app/window/window.h"
#include "base/failure.h"
#include "platform/folders.h"
#include "platform/login_shell.h"
#include "platform/opener.h"
#include "platform/person.h"
#include "platform/restart.h"
#include "support/installation.h"

namespace app {

namespace {

constexpr std::chrono::seconds patience_at_the_end{2};

class WindowDesktop : public platform::Desktop {
  public:
    explicit WindowDesktop(window::Window& window) : window_(window) {}

    bool open(const std::string& target) override {
        return platform::open_with_desktop(target, window_.permission_to_focus());
    }
    bool reveal(const std::filesystem::path& item) override { return platform::show_in_file_manager(item); }
    void notify(const std::string& title, const std::string& body) override { window_.notify(title, body); }
    bool is_in_use() override { return window_.has_focus(); }

    std::vector<std::filesystem::path> choose(const platform::FileDialog& dialog) override {
        return window_.choose(dialog);
    }

    std::string proof_of_person() override { return platform::proof_of_person(); }
    bool prove_person(const std::string& title, const std::string& language) override {
        const std::optional<bool> proved =
            base::or_say("Main window not found", [&] { return window_.ask_for_proof(title, language); });
        if (!proved) throw Failure{"Windows Hello could not start"};
        return *proved;
    }

    void restart() override {
        is_restarting_ = true;
        window_.close();
    }
    void ask_to_restart() override {
        window_.ask_to_close([this] { is_restarting_ = true; });
    }
    bool is_restarting() const { return is_restarting_; }

  private:
    window::Window& window_;
    std::atomic<bool> is_restarting_ = false;
};

class PageHost : public window::Host {
  public:
    PageHost(Bridge& bridge, platform::Desktop& desktop) : bridge_(bridge), files_(desktop) {}

    void call(std::string command, std::string arguments,
              std::function<void(window::Answer)> reply) override {
        const auto pass_on = [reply = std::move(reply)](Answer answer) {
            reply({.text = std::move(answer.text), .failed = answer.failed});
        };
        bridge_.call(assets::origin, main_window, command, std::move(arguments), pass_on);
    }

    std::optional<assets::Response> file(std::string_view path) override { return bridge_.file(path); }
    window::Videos videos() override { return {.proxy = files_.proxy(), .address = files_.address()}; }

  private:
    Bridge& bridge_;
    ShownFiles files_;
};

// Shows the window until it is closed. Returns whether to restart the app.
bool show_window(Setup setup, bool automation) {
    window::Window window{{.title = setup.title, .folder = setup.folder, .automation = automation}};
    WindowDesktop desktop{window};
    const std::filesystem::path folder = setup.folder;
    const bool is_first = setup.lock.has_value();
    Session session{std::move(setup), desktop, [&](std::string_view name, const Json& payload) {
                        window.emit(std::string{name}, base::write_json(payload));
                    }};
    Bridge bridge{session};
    std::optional<SecondStarts> second_starts;
    if (is_first)
        second_starts.emplace(folder, [&](const std::string& token) { return window.bring_to_front(token); });
    PageHost page{bridge, desktop};
    const bool is_page_served = window.run(page);
    second_starts.reset();  // a new start now waits for this process to end and opens its own window
    // Ends the process with everything that is still running, which doesn't harm the workspace.
    const auto end_now = [is_restarting = desktop.is_restarting()] {
        if (is_restarting) platform::start_anew(support::program_to_start());
        ::_exit(0);
    };
    if (!is_page_served) end_now();
    std::thread{[end_now] {
        std::this_thread::sleep_for(patience_at_the_end);
        end_now();
    }}.detach();
    bridge.wait();
    return desktop.is_restarting();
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
        // If the app was started by its icon, nobody sees standard error.
        if (!startup_token().empty())
            window::tell_why_not(
                fmt::format("{}: {}", failure.what(), (platform::data_folder() / identifier).string()));
        stop("Failed to setup app", failure);
    }
    if (!setup) {
        std::puts("Tavrel is open already. Its window comes to the front.");
        return 0;
    }
    platform::await_left_children();
    if (const auto earlier = support::version_that_starts()) platform::start_anew(*earlier);
    if (!automation) platform::ask_login_shell();
    try {
        if (show_window(std::move(*setup), automation)) platform::start_anew(support::program_to_start());
    } catch (const std::exception& failure) {
        stop("Could not start Tavrel", failure);
    }
    return 0;
}

}  // namespace app
