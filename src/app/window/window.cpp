#include "app/window/window.h"

#include <atomic>
#include <future>
#include <list>
#include <mutex>
#include <shared_mutex>

#include "app/window/log.h"
#include "app/window/shell.h"
#include "base/failure.h"
#include "base/json.h"
#include "platform/graphics.h"
#include "platform/module.h"

namespace window {
namespace {

// Short, since a new start of Tavrel waits for this process to end.
constexpr std::chrono::seconds shutdown_timeout{1};

OpenShell* load_module() {
    return reinterpret_cast<OpenShell*>(platform::load_module("tavrel-window.so", open_shell_symbol));
}

}  // namespace

void check_libraries() {
    load_module();
}

void show_startup_error(const std::string& reason) {
    reinterpret_cast<ShowStartupError*>(
        platform::load_module("tavrel-window.so", window::startup_error_symbol))(reason);
}

struct Window::State : Program, std::enable_shared_from_this<State> {
    Settings settings;
    Host* host = nullptr;
    std::shared_timed_mutex serving_mutex;  // locked shared while the host serves a file
    ReloadLimiter reloads;

    std::mutex mutex;
    std::vector<std::function<void()>> tasks;
    std::unique_ptr<Shell> shell;
    bool closed = false;
    // Pending calls of verify_user(). They end when the window closes, even if the system is still asking.
    using Verification = std::promise<std::optional<bool>>;
    std::list<std::shared_ptr<Verification>> verifications;
    std::atomic<bool> focused = false;

    explicit State(Settings initial_settings) : settings(std::move(initial_settings)) {}

    void call(std::string command, std::string arguments, std::function<void(CallResult)> reply) override {
        // `self`: the answer may come after the window has closed.
        host->call(std::move(command), std::move(arguments),
                   [self = shared_from_this(), reply = std::move(reply)](CallResult answer) {
                       reply(std::move(answer));
                   });
    }

    void page_loaded() override { host->page_loaded(); }
    void focus_changed(bool has_focus) override { focused = has_focus; }

    assets::Response page(std::string_view path) override {
        const std::shared_lock lock{serving_mutex};
        std::optional<assets::Response> file = host ? host->file(path) : std::nullopt;
        return file ? std::move(*file) : assets::serve(path);
    }

    bool may_reload(Program::Failure failure) override {
        const bool may = reloads.allow(std::chrono::steady_clock::now());
        add_log_line(settings.folder / "window.log", "window page process failed (kind " +
                                                         std::to_string(failure) +
                                                         (may ? "), reloaded" : "), too often to reload"));
        return may;
    }

    void post(std::function<void()> task) override {
        const std::lock_guard guard{mutex};
        if (closed) return;
        tasks.push_back(std::move(task));
        if (shell && tasks.size() == 1) shell->wake();
    }

    void run_tasks() override {
        std::vector<std::function<void()>> ready;
        {
            const std::lock_guard guard{mutex};
            ready.swap(tasks);
        }
        for (const auto& task : ready)
            task();
    }

    // Runs `function` on the window's thread and returns the result, or `fallback` if the window closes
    // first.
    template <class Result, class Function>
    Result call_on_window_thread(Result fallback, Function function) {
        auto promise = std::make_shared<std::promise<Result>>();
        std::future<Result> answer = promise->get_future();
        post([promise = std::move(promise), work = std::move(function)] { promise->set_value(work()); });
        try {
            return answer.get();
        } catch (const std::future_error&) {
            return fallback;
        }
    }

    std::weak_ptr<Verification> add_verification() {
        const std::lock_guard guard{mutex};
        return closed ? nullptr : verifications.emplace_back(std::make_shared<Verification>());
    }
    std::shared_ptr<Verification> finish_verification(const std::weak_ptr<Verification>& verification) {
        const std::lock_guard guard{mutex};
        const std::shared_ptr<Verification> finished = verification.lock();
        verifications.remove(finished);
        return finished;
    }

    void open(Host& for_host) {
        host = &for_host;
        settings.videos = for_host.videos();
        settings.has_graphics_card = platform::has_graphics_card();
        std::string failure;
        std::unique_ptr<Shell> opened{load_module()(settings, *this, failure)};
        if (!opened) throw ::Failure{failure};
        const std::lock_guard guard{mutex};
        shell = std::move(opened);
        if (!tasks.empty()) shell->wake();
    }

    // Closes the window and drops waiting tasks, which ends the calls that wait for them. Returns false if
    // the host is still serving a file.
    bool close() {
        std::unique_ptr<Shell> closing_shell;
        std::vector<std::function<void()>> dropped;
        {
            const std::lock_guard guard{mutex};
            closed = true;
            verifications.clear();
            dropped.swap(tasks);
            closing_shell.swap(shell);
        }
        // Wait without holding `mutex`, since the host may post tasks while it serves a file.
        const std::unique_lock serving_lock{serving_mutex, shutdown_timeout};
        if (serving_lock)
            host = nullptr;
        else
            static_cast<void>(closing_shell.release());  // not deleted: its threads still wait for the file
        return serving_lock.owns_lock();
    }
};

Window::Window(Settings settings) : state_(std::make_shared<State>(std::move(settings))) {}
Window::~Window() = default;

bool Window::run(Host& host) {
    try {
        state_->open(host);
        state_->shell->run();
    } catch (...) {
        state_->close();
        throw;
    }
    return state_->close();
}

void Window::emit(std::string event, std::string payload) {
    auto detail = "{\"event\":" + base::serialize_json(event) + ",\"payload\":" + std::move(payload) + "}";
    state_->post([this, detail = std::move(detail)] { state_->shell->emit(detail); });
}

void Window::set_title(std::string title) {
    state_->post([this, title = std::move(title)] { state_->shell->set_title(title); });
}

void Window::reload() {
    state_->post([this] { state_->shell->reload(); });
}

void Window::close() {
    state_->post([this] { state_->shell->close(); });
}

void Window::request_close(std::function<void()> on_close) {
    state_->post([this, closes = std::move(on_close)] { state_->shell->request_close(closes); });
}

void Window::notify(std::string title, std::string body) {
    state_->post(
        [this, title = std::move(title), body = std::move(body)] { state_->shell->notify(title, body); });
}

bool Window::has_focus() const {
    return state_->focused;
}

bool Window::bring_to_front(const std::string& token) {
    return state_->call_on_window_thread(false,
                                         [this, token] { return state_->shell->bring_to_front(token); });
}

std::string Window::create_activation_token() {
    return state_->call_on_window_thread(std::string{},
                                         [this] { return state_->shell->create_activation_token(); });
}

std::optional<bool> Window::verify_user(const std::string& title, const std::string& language) {
    const std::weak_ptr<State::Verification> verification = state_->add_verification();
    std::future<std::optional<bool>> result;
    if (const auto open = verification.lock()) result = open->get_future();
    if (!result.valid()) throw ::Failure{"The window has closed"};
    state_->post([this, title, language, verification] {
        state_->shell->verify_user(title, language, [state = state_, verification](auto outcome) {
            if (const auto open = state->finish_verification(verification)) open->set_value(outcome);
        });
    });
    return result.get();
}

std::vector<std::filesystem::path> Window::choose(const platform::FileDialog& dialog) {
    return base::or_fail("File dialog failed", [&] {
        std::future<std::vector<std::filesystem::path>> chosen;
        {
            const auto promise = std::make_shared<std::promise<std::vector<std::filesystem::path>>>();
            chosen = promise->get_future();
            state_->post([this, dialog, promise] {
                state_->shell->choose(dialog,
                                      [promise](auto paths) { promise->set_value(std::move(paths)); });
            });
        }
        return chosen.get();
    });
}

}  // namespace window
