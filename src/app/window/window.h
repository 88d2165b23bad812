#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "app/assets/assets.h"
#include "platform/desktop.h"

// The desktop window. GTK and WebKit are in a module that run() loads, so that they cost nothing before. The
// module shares no state with the program: only plain values are passed.
namespace window {

struct CallResult {
    std::string text;  // the result as JSON text, or the error message
    bool failed = false;
};

// Source of the page's videos, which WebKit loads over http only.
struct VideoSource {
    std::string proxy_url;   // address of the proxy, empty if there are no videos
    std::string url_prefix;  // how the addresses of videos begin
};

// Throws if the libraries of the window can't be loaded on this system.
void check_libraries();

// Shows the reason why the app can't open its window in a dialog. Returns when the user has closed it, and at
// once if there is no display.
void show_startup_error(const std::string& reason);

// The program as used by its window. All functions except file() are called on the window's thread and must
// return at once.
class Host {
  public:
    virtual ~Host() = default;

    // Runs a command for the page. `arguments` is JSON text. `reply` must be called once, from any thread;
    // the window may have closed by then.
    virtual void call(std::string command, std::string arguments, std::function<void(CallResult)> reply) = 0;

    // Returns a file that is not part of the front end, nullopt for other paths. Called from any thread, and
    // may take its time.
    virtual std::optional<assets::Response> file(std::string_view) { return std::nullopt; }

    virtual VideoSource videos() { return {}; }

    // Called when the page has loaded and receives events, also after a reload.
    virtual void page_loaded() {}
};

struct Settings {
    std::string title = "Tavrel — Your AI agent workspace";
    std::filesystem::path folder;  // the profile folder: the page's storage and window.log live in it
    bool automation = false;       // lets WebKitWebDriver drive the window
    VideoSource videos{};          // set by run(), like the next one
    bool has_graphics_card = false;
};

class Window {
  public:
    explicit Window(Settings settings);
    ~Window();

    // Shows the window and returns when it has closed. Call once, on the main thread. Throws with the reason
    // if no window can be opened. Returns false if the host is still serving a file: it is then needed until
    // the process ends.
    bool run(Host& host);

    // The functions below can be called from any thread. Calls before run() wait for the window.

    // Sends an event to the page as `window.dispatchEvent(new CustomEvent("tavrel-event", {detail: {event,
    // payload}}))`. `payload` is JSON text.
    void emit(std::string event, std::string payload);
    void set_title(std::string title);
    void reload();
    void close();
    // Closes the window unless the page has a reason to stay open. `on_close` is called before, on the
    // window's thread.
    void request_close(std::function<void()> on_close);

    // Shows a notification. A click on it brings the window to the front. Does nothing if the desktop has no
    // notifications.
    void notify(std::string title, std::string body);

    bool has_focus() const;

    // The functions below wait for the window, so they must not be called on its thread.

    // `token` permits the window to take the focus. Returns false if it has closed or is closing.
    bool bring_to_front(const std::string& token);

    // Returns a token with which a program that the user starts from here may take the focus. Empty if the
    // desktop needs none.
    std::string create_activation_token();

    // Whether the user proved their identity to the operating system. nullopt if it can't ask.
    std::optional<bool> verify_user(const std::string& title, const std::string& language);

    // Returns the chosen paths, empty if the user cancelled.
    std::vector<std::filesystem::path> choose(const platform::FileDialog& dialog);

  private:
    struct State;
    std::shared_ptr<State> state_;
};

}  // namespace window
