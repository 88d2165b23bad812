#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "app/assets/assets.h"
#include "app/window/window.h"
#include "platform/desktop.h"

// The interface between the program and the window module.
namespace window {

// The program as seen by the module.
class Program {
  public:
    virtual ~Program() = default;
    virtual void call(std::string command, std::string arguments, std::function<void(CallResult)> reply) = 0;
    virtual void page_loaded() = 0;
    virtual void focus_changed(bool has_focus) = 0;

    enum Failure { crashed = 1, hangs = 2 };
    virtual bool may_reload(Failure failure) = 0;

    // The next two may be called from any thread.
    virtual assets::Response page(std::string_view path) = 0;
    // Runs the task on the window's thread. Tasks are dropped once the window is closed.
    virtual void post(std::function<void()> task) = 0;

    virtual void run_tasks() = 0;  // runs the posted tasks; on the window's thread, after wake()
};

// The window as seen by the program. Call only on the window's thread, except wake().
class Shell {
  public:
    virtual ~Shell() = default;
    virtual void run() = 0;
    virtual void wake() = 0;

    virtual void emit(std::string detail) = 0;
    virtual bool bring_to_front(const std::string& token) = 0;  // false if it is closing
    virtual std::string create_activation_token() = 0;
    virtual void set_title(const std::string& title) = 0;
    virtual void reload() = 0;
    virtual void close() = 0;
    virtual void request_close(std::function<void()> on_close) = 0;
    virtual void notify(const std::string& title, const std::string& body) = 0;

    using OnChosen = std::function<void(std::vector<std::filesystem::path>)>;
    virtual void choose(const platform::FileDialog& dialog, OnChosen on_chosen) = 0;

    using OnVerified = std::function<void(std::optional<bool>)>;  // nullopt if the system can't ask
    virtual void verify_user(const std::string& title, const std::string& language,
                             OnVerified on_verified) = 0;
};

// Functions exported by the module. If no window can be opened, OpenShell returns null and sets `failure`.
using OpenShell = Shell*(const Settings& settings, Program& program, std::string& failure);
inline constexpr const char* open_shell_symbol = "tavrel_open_shell";
using ShowStartupError = void(const std::string& reason);
inline constexpr const char* startup_error_symbol = "tavrel_show_startup_error";

}  // namespace window
