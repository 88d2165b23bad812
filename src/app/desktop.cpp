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
#include "app/page_files.h"
#include "app/single_instance.h"
#include "app/window/window.h"
#include "base/failure.h"
#include "platform/folders.h"
#include "platform/login_shell.h"
#include "platform/opener.h"
#include "platform/restart.h"
#include "platform/user_verification.h"
#include "support/installation.h"

namespace app {

namespace {

constexpr std::chrono::seconds shutdown_timeout{2};

class WindowDesktop : public platform::Desktop {
  public:
    explicit WindowDesktop(window::Window& window) : window_(window) {}

    bool open(const std::string& target) override {
        return platform::open_with_desktop(target, window_.create_activation_token());
    }
    bool reveal(const std::filesystem::path& item) override { return platform::show_in_file_manager(item); }
    void notify(const std::string& title, const std::string& body) override { window_.notify(title, body); }
    bool is_app_focused() override { return window_.has_focus(); }

    std::vector<std::filesystem::path> choose(const platform::FileDialog& dialog) override {
        return window_.choose(dialog);
    }

    std::string user_verification_status() override { return platform::user_verification_status(); }
    bool verify_user(const std::string& title, const std::string& language) override {
        const std::optional<bool> proved =
            base::or_fail("Main window not found", [&] { return window_.verify_user(title, language); });
        if (!proved) throw Failure{"Windows Hello could not start"};
        return *proved;
    }

    void restart() override {
        is_restarting_ = true;
        window_.close();
    }
    void request_restart() override {
        window_.request_close([this] { is_restarting_ = true; });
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
              std::function<void(window::CallResult)> reply) override {
        const auto forward = [reply = std::move(reply)](CallResult answer) {
            reply({.text = std::move(answer.text), .failed = answer.failed});
        };
        bridge_.call(assets::origin, main_window, command, std::move(arguments), forward);
    }

    std::optional<assets::Response> file(std::string_view path) override { return bridge_.file(path); }
    window::VideoSource videos() override {
        return {.proxy_url = files_.proxy_url(), .url_prefix = files_.url_prefix()};
    }

  private:
    Bridge& bridge_;
    PageFileProxy files_;
};

// Shows the window until it is closed. Returns whether to restart the app.
bool show_window(Setup setup, bool automation) {
    window::Window window{{.title = setup.title, .folder = setup.folder, .automation = automation}};
    WindowDesktop desktop{window};
    const std::filesystem::path folder = setup.folder;
    const bool is_first_process = setup.lock.has_value();
    Session session{std::move(setup), desktop, [&](std::string_view name, const Json& payload) {
                        window.emit(std::string{name}, base::serialize_json(payload));
                    }};
    Bridge bridge{session};
    std::optional<InstanceServer> instance_server;
    if (is_first_process)
        instance_server.emplace(folder,
                                [&](const std::string& token) { return window.bring_to_front(token); });
    PageHost page{bridge, desktop};
    const bool has_stopped_serving = window.run(page);
    instance_server.reset();  // a new start now waits for this process to end and opens its own window
    // Ends the process with everything that is still running, which doesn't harm the workspace.
    const auto exit_now = [is_restarting = desktop.is_restarting()] {
        if (is_restarting) platform::restart_program(support::program_to_restart());
        ::_exit(0);
    };
    if (!has_stopped_serving) exit_now();
    std::thread{[exit_now] {
        std::this_thread::sleep_for(shutdown_timeout);
        exit_now();
    }}.detach();
    bridge.wait();
    return desktop.is_restarting();
}

[[noreturn]] void exit_with_error(const char* context, const std::exception& failure) {
    std::fprintf(stderr, "%s: %s\n", context, failure.what());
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
            window::show_startup_error(
                fmt::format("{}: {}", failure.what(), (platform::data_folder() / identifier).string()));
        exit_with_error("Failed to setup app", failure);
    }
    if (!setup) {
        std::puts("Tavrel is open already. Its window comes to the front.");
        return 0;
    }
    platform::reap_leftover_children();
    if (const auto earlier = support::fallback_version()) platform::restart_program(*earlier);
    if (!automation) platform::query_login_shell();
    try {
        if (show_window(std::move(*setup), automation))
            platform::restart_program(support::program_to_restart());
    } catch (const std::exception& failure) {
        exit_with_error("Could not start Tavrel", failure);
    }
    return 0;
}

}  // namespace app
