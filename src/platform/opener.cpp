#include "platform/opener.h"

#include "base/failure.h"
#include "platform/folders.h"
#include "platform/spawn.h"

namespace platform {

namespace {

// Returns the path as a file: URL. Encodes everything but certainly safe characters: dbus-send, for example,
// splits its list at commas.
std::string file_url(const std::filesystem::path& path) {
    static constexpr std::string_view plain =
        "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-._~/";
    static constexpr std::string_view digits = "0123456789ABCDEF";
    std::string url = "file://";
    for (const char c : path.native()) {
        if (plain.find(c) != std::string_view::npos) {
            url += c;
            continue;
        }
        const auto byte = static_cast<unsigned char>(c);
        url += {'%', digits[byte >> 4], digits[byte & 15]};
    }
    return url;
}

// A terminal program with arguments that keep it running until its window closes, instead of handing the
// program to a running instance.
struct Terminal {
    const char* name;
    std::vector<std::string> arguments;
};

const std::vector<Terminal>& terminals() {
    static const std::vector<Terminal> all = {
        {"gnome-terminal", {"--wait", "--"}},
        {"konsole", {"-e"}},
        {"xfce4-terminal", {"--disable-server", "-x"}},
        {"mate-terminal", {"--disable-factory", "-x"}},
        {"kitty", {}},
        {"alacritty", {"-e"}},
        {"foot", {}},
        {"ptyxis", {"--standalone", "--"}},
        {"xterm", {"-e"}},
        {"x-terminal-emulator", {"-e"}},
        {"xdg-terminal-exec", {}},  // the user's default; some of them don't stay until the window closes
    };
    return all;
}

// Returns the terminal that the system's alternatives name, otherwise the first one installed, or null.
const Terminal* find_terminal() {
    if (const auto chosen = find_program("x-terminal-emulator")) {
        std::error_code error;
        const auto name = std::filesystem::canonical(*chosen, error).stem();
        for (const auto& terminal : terminals()) {
            if (name == terminal.name && find_program(terminal.name)) return &terminal;
        }
    }
    for (const auto& terminal : terminals()) {
        if (find_program(terminal.name)) return &terminal;
    }
    return nullptr;
}

}  // namespace

bool open_with_desktop(const std::string& target, const std::string& token,
                       std::chrono::milliseconds timeout) {
    if (target.empty() || target.starts_with('-')) return false;  // it would be taken for an option
    try {
        Program opener{.arguments = {"xdg-open", target}};
        if (!token.empty()) {
            opener.environment = app_environment();
            for (const char* const name : {"XDG_ACTIVATION_TOKEN", "DESKTOP_STARTUP_ID"})
                (*opener.environment)[name] = token;
        }
        auto outcome = start_detached(opener);
        return outcome.wait_for(timeout) != std::future_status::ready || outcome.get() == 0;
    } catch (const Failure&) {
        return false;
    }
}

bool show_in_file_manager(const std::filesystem::path& item) {
    const auto path = std::filesystem::absolute(item).lexically_normal();
    std::error_code error;
    if (!std::filesystem::exists(std::filesystem::symlink_status(path, error))) return false;
    const Program call{.arguments = {"dbus-send", "--session", "--print-reply",
                                     "--dest=org.freedesktop.FileManager1", "/org/freedesktop/FileManager1",
                                     "org.freedesktop.FileManager1.ShowItems",
                                     "array:string:" + file_url(path), "string:"}};
    try {
        const auto outcome = run_program(call, {}, {.timeout = std::chrono::seconds{10}});
        if (outcome.end_reason == Outcome::exited && outcome.status == 0) return true;
    } catch (const Failure&) {
        // Without D-Bus the folder can still be opened.
    }
    return open_with_desktop(path.parent_path().string());
}

std::future<int> open_in_terminal(const Program& program, const char* error_message,
                                  const std::stop_token& stop) {
    if (!environment("DISPLAY") && !environment("WAYLAND_DISPLAY")) throw Failure{"There is no display"};
    const Terminal* const terminal = find_terminal();
    if (!terminal) throw Failure{"No terminal program is installed"};
    Program window = program;
    window.arguments = {terminal->name};
    window.arguments.insert(window.arguments.end(), terminal->arguments.begin(), terminal->arguments.end());
    window.arguments.insert(window.arguments.end(), program.arguments.begin(), program.arguments.end());
    return base::or_fail(error_message, [&] { return start_detached(window, stop); });
}

}  // namespace platform
