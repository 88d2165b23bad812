// The app without a window. Reads calls as lines from standard input, and writes replies and events as lines.
#include <atomic>
#include <condition_variable>
#include <cstdio>
#include <deque>
#include <fmt/core.h>
#include <iostream>
#include <mutex>
#include <thread>

#include "app/access.h"
#include "app/assets/assets.h"
#include "app/bridge.h"
#include "app/command.h"
#include "app/modes.h"
#include "app/single_instance.h"
#include "app/start.h"
#include "app/web_host.h"
#include "base/background.h"
#include "base/failure.h"
#include "base/guarded.h"
#include "base/running_task.h"
#include "base/text.h"

namespace {

void write_line(const std::string& line) {
    static std::mutex mutex;
    const std::lock_guard lock{mutex};
    std::fputs(line.c_str(), stdout);
    std::fputc('\n', stdout);
    std::fflush(stdout);
}

void write(const Json& message) {
    write_line(base::serialize_json(message));
}

// Writes everything that the user would see as lines. Answers to file dialogs are read from standard input.
class LineDesktop : public platform::Desktop {
  public:
    bool open(const std::string& target) override {
        write({{"desktop", "open"}, {"target", target}});
        return true;
    }
    bool reveal(const std::filesystem::path& item) override {
        write({{"desktop", "reveal"}, {"target", item.string()}});
        return true;
    }
    void notify(const std::string& title, const std::string& body) override {
        write({{"desktop", "notify"}, {"title", title}, {"body", body}});
    }
    std::vector<std::filesystem::path> choose(const platform::FileDialog& dialog) override {
        write({{"desktop", "dialog"}, {"title", dialog.title}, {"fileName", dialog.file_name}});
        std::unique_lock lock{mutex_};
        answered_.wait(lock, [&]() NEEDS_LOCK(mutex_) { return !answers_.empty() || ended_; });
        if (answers_.empty()) return {};
        const Json answer = std::move(answers_.front());
        answers_.pop_front();
        std::vector<std::filesystem::path> chosen;
        for (const Json& path : answer)
            chosen.emplace_back(path.get<std::string>());
        return chosen;
    }

    // The input line {"person": …} sets whether the user can prove their identity. Before it, the system
    // can't ask them.
    std::string user_verification_status() override {
        return verification_.load() < 0 ? "no-device" : "available";
    }
    bool verify_user(const std::string& title, const std::string&) override {
        write({{"desktop", "prove"}, {"title", title}});
        return verification_ > 0;
    }
    void set_verification(bool succeeds) { verification_ = succeeds ? 1 : 0; }

    void restart() override { write({{"desktop", "restart"}}); }

    void answer_next_dialog(Json answer) {
        {
            const std::lock_guard lock{mutex_};
            answers_.push_back(std::move(answer));
        }
        answered_.notify_one();
    }
    // Call at the end of the input: cancels all open dialogs.
    void end_input() {
        {
            const std::lock_guard lock{mutex_};
            ended_ = true;
        }
        answered_.notify_all();
    }

  private:
    std::mutex mutex_;
    std::condition_variable answered_;
    std::deque<Json> answers_ GUARDED_BY(mutex_);
    bool ended_ GUARDED_BY(mutex_) = false;
    std::atomic<int> verification_ = -1;  // 1: proof succeeds, 0: proof fails, -1: unavailable
};

void handle_line(const std::string& line, app::Bridge& bridge, LineDesktop& desktop) {
    const Json message = base::parse_json(line).value_or(Json{});
    if (!message.is_object()) return write({{"error", "Not a JSON object"}});
    if (message.contains("dialog")) return desktop.answer_next_dialog(message["dialog"]);
    if (message.contains("person")) return desktop.set_verification(base::flag(message, "person"));
    const auto reply =
        [id = base::serialize_json(base::member(message, "id"))](const app::CallResult& answer) {
            const std::string text = answer.failed ? base::serialize_json(answer.text) : answer.text;
            write_line(fmt::format(R"({{"id":{},"{}":{}}})", id, answer.failed ? "error" : "result", text));
        };
    const Json& arguments = base::member(message, "args");
    bridge.call(base::text(message, "origin", assets::origin),
                base::text(message, "window", app::main_window), base::text(message, "command"),
                arguments.is_null() ? "{}" : base::serialize_json(arguments), reply);
}

// Prints what is still running if the program takes more than 10 seconds to end.
void report_unfinished_calls(const std::stop_token& ended) {
    if (!base::wait(std::chrono::seconds{10}, ended)) return;
    fmt::print(stderr, "Still waiting for: {}\n", base::join(base::RunningTask::names(), ", "));
}

void run(std::optional<int> port) {
    std::optional<app::Setup> setup = app::set_up();
    if (!setup) return;
    const std::filesystem::path folder = setup->folder;
    const bool is_first_process = setup->lock.has_value();
    LineDesktop desktop;
    app::EventStreams streams;
    std::jthread watchdog;  // declared before what it watches, so that it ends last
    app::Session session{std::move(*setup), desktop, [&](std::string_view name, const Json& payload) {
                             write({{"event", name}, {"payload", payload}});
                             streams.emit(name, payload);
                         }};
    app::Bridge bridge{session};
    std::optional<app::InstanceServer> instance_server;
    if (is_first_process)
        instance_server.emplace(folder, [](const std::string& token) {
            write({{"desktop", "show"}, {"token", token}});
            return true;
        });
    std::optional<app::WebHost> web;
    if (port) write({{"address", web.emplace(bridge, streams, desktop, *port).url()}});
    for (std::string line; std::getline(std::cin, line);) {
        if (!line.empty()) handle_line(line, bridge, desktop);
    }
    desktop.end_input();
    watchdog = std::jthread{report_unfinished_calls};
    bridge.wait();
}

const char* kind_name(app::Kind kind) {
    switch (kind) {
        case app::Kind::text:
        case app::Kind::optional_text:
            return "text";
        case app::Kind::boolean:
        case app::Kind::optional_boolean:
            return "yes_no";
        case app::Kind::texts:
        case app::Kind::optional_texts:
            return "texts";
        case app::Kind::uint64:
        case app::Kind::uint32:
            return "whole_number";
        case app::Kind::json:
            return "json";
    }
    return "";
}

// Prints all commands with their arguments. A test checks the calls of the front end against this table.
void print_commands() {
    Json table = Json::array();
    for (const app::Command& command : app::commands()) {
        Json arguments = Json::array();
        for (const app::Key& key : command.keys) {
            arguments.push_back(
                {{"key", key.name}, {"kind", kind_name(key.kind)}, {"optional", app::is_optional(key.kind)}});
        }
        table.push_back({{"name", command.name}, {"arguments", arguments}});
    }
    write(table);
}

constexpr const char* usage = "Usage: tavrel-headless [--http <port> | --commands]";

}  // namespace

int main(int argc, char** argv) {
    app::initialize_process();
    const std::vector<std::string> arguments{argv + 1, argv + argc};
    if (const app::Mode* const mode = app::find_mode(arguments)) return app::run_mode(*mode, arguments);
    try {
        if (arguments.empty()) {
            run({});
        } else if (arguments[0] == "--commands") {
            print_commands();
        } else if (arguments[0] == "--http" && arguments.size() > 1) {
            run(std::stoi(arguments[1]));
        } else {
            throw Failure{usage};
        }
        return 0;
    } catch (const std::exception& failure) {
        fmt::print(stderr, "{}\n", failure.what());
        return 1;
    }
}
