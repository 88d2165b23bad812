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
constexpr std::chrono::seconds patience_at_the_end{1};

OpenShell* load_module() {
    return reinterpret_cast<OpenShell*>(platform::open_module("tavrel-window.so", open_shell));
}

}  // namespace

void try_libraries() {
    load_module();
}

void tell_why_not(const std::string& reason) {
    reinterpret_cast<TellWhyNot*>(platform::open_module("tavrel-window.so", window::tell))(reason);
}

struct Window::State : Program, std::enable_shared_from_this<State> {
    Settings settings;
    Host* host = nullptr;
    std::shared_timed_mutex serving;  // locked shared while the host serves a file
    Reloads reloads;

    std::mutex lock;
    std::vector<std::function<void()>> tasks;
    std::unique_ptr<Shell> shell;
    bool closed = false;
    // Pending calls of ask_for_proof(). They end when the window closes, even if the system is still asking.
    using Proof = std::promise<std::optional<bool>>;
    std::list<std::shared_ptr<Proof>> proofs;
    std::atomic<bool> focused = false;

    explicit State(Settings given) : settings(std::move(given)) {}

    void call(std::string command, std::string arguments, std::function<void(Answer)> reply) override {
        // `self`: the answer may come after the window has closed.
        host->call(std::move(command), std::move(arguments),
                   [self = shared_from_this(), reply = std::move(reply)](Answer answer) {
                       reply(std::move(answer));
                   });
    }

    void page_loaded() override { host->page_loaded(); }
    void focus_changed(bool has_focus) override { focused = has_focus; }

    assets::Response page(std::string_view path) override {
        const std::shared_lock held{serving};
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
        const std::lock_guard guard{lock};
        if (closed) return;
        tasks.push_back(std::move(task));
        if (shell && tasks.size() == 1) shell->wake();
    }

    void run_tasks() override {
        std::vector<std::function<void()>> ready;
        {
            const std::lock_guard guard{lock};
            ready.swap(tasks);
        }
        for (const auto& task : ready)
            task();
    }

    // Runs `question` on the window's thread and returns the result, or `otherwise` if the window closes
    // first.
    template <class Answer, class Question>
    Answer ask(Answer otherwise, Question question) {
        auto promise = std::make_shared<std::promise<Answer>>();
        std::future<Answer> answer = promise->get_future();
        post([promise = std::move(promise), question = std::move(question)] {
            promise->set_value(question());
        });
        try {
            return answer.get();
        } catch (const std::future_error&) {
            return otherwise;
        }
    }

    std::weak_ptr<Proof> new_proof() {
        const std::lock_guard guard{lock};
        return closed ? nullptr : proofs.emplace_back(std::make_shared<Proof>());
    }
    std::shared_ptr<Proof> take_proof(const std::weak_ptr<Proof>& proof) {
        const std::lock_guard guard{lock};
        const std::shared_ptr<Proof> taken = proof.lock();
        proofs.remove(taken);
        return taken;
    }

    void open(Host& for_host) {
        host = &for_host;
        settings.videos = for_host.videos();
        settings.has_graphics_card = platform::has_graphics_card();
        std::string failure;
        std::unique_ptr<Shell> opened{load_module()(settings, *this, failure)};
        if (!opened) throw ::Failure{failure};
        const std::lock_guard guard{lock};
        shell = std::move(opened);
        if (!tasks.empty()) shell->wake();
    }

    // Closes the window and drops waiting tasks, which ends the calls that wait for them. Returns false if
    // the host is still serving a file.
    bool close() {
        std::unique_ptr<Shell> gone;
        std::vector<std::function<void()>> dropped;
        {
            const std::lock_guard guard{lock};
            closed = true;
            proofs.clear();
            dropped.swap(tasks);
            gone.swap(shell);
        }
        // Wait without `lock`, since the host may post tasks while it serves a file.
        const std::unique_lock nobody_asks{serving, patience_at_the_end};
        if (nobody_asks)
            host = nullptr;
        else
            static_cast<void>(gone.release());  // not deleted: its threads still wait for the file
        return nobody_asks.owns_lock();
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
    auto detail = "{\"event\":" + base::write_json(event) + ",\"payload\":" + std::move(payload) + "}";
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

void Window::ask_to_close(std::function<void()> closes) {
    state_->post([this, closes = std::move(closes)] { state_->shell->ask_to_close(closes); });
}

void Window::notify(std::string title, std::string body) {
    state_->post(
        [this, title = std::move(title), body = std::move(body)] { state_->shell->notify(title, body); });
}

bool Window::has_focus() const {
    return state_->focused;
}

bool Window::bring_to_front(const std::string& token) {
    return state_->ask(false, [this, token] { return state_->shell->bring_to_front(token); });
}

std::string Window::permission_to_focus() {
    return state_->ask(std::string{}, [this] { return state_->shell->permission_to_focus(); });
}

std::optional<bool> Window::ask_for_proof(const std::string& title, const std::string& language) {
    const std::weak_ptr<State::Proof> proof = state_->new_proof();
    std::future<std::optional<bool>> proved;
    if (const auto open = proof.lock()) proved = open->get_future();
    if (!proved.valid()) throw ::Failure{"The window has closed"};
    state_->post([this, title, language, proof] {
        state_->shell->ask_for_proof(title, language, [state = state_, proof](auto outcome) {
            if (const auto open = state->take_proof(proof)) open->set_value(outcome);
        });
    });
    return proved.get();
}

std::vector<std::filesystem::path> Window::choose(const platform::FileDialog& dialog) {
    return base::or_say("File dialog failed", [&] {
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
