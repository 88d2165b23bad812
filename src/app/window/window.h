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

// The desktop window. GTK and WebKit live in a module that run() loads, so that neither costs anything
// before. Only plain values and texts cross into that module: it shares no state with the program.
namespace window {

struct Answer {
    std::string text;  // the result as JSON text, or the sentence of the failure
    bool failed = false;
};

// Where the page gets its videos from: WebKit takes them over http only.
struct Videos {
    std::string proxy;    // which it asks for them; empty: there are none
    std::string address;  // what their addresses begin with
};

// Fails when the window's libraries can't be loaded on this system.
void try_libraries();

// Says in a small window why the app's own does not open. Returns when the person has read it, and at once
// where there is no display.
void tell_why_not(const std::string& reason);

// What the program does for its window. All of it is called on the window's thread and must return at once.
class Host {
  public:
    virtual ~Host() = default;

    // A command of the app's own page, its arguments as JSON text. `reply` is to be called once, from any
    // thread; it may outlive the window.
    virtual void call(std::string command, std::string arguments, std::function<void(Answer)> reply) = 0;

    // A file that the page loads and that is none of its own; nothing for any other path. This one is called
    // from any thread and may take its time.
    virtual std::optional<assets::Response> file(std::string_view) { return std::nullopt; }

    virtual Videos videos() { return {}; }

    // The page is there and listens. Comes again after a reload.
    virtual void page_loaded() {}
};

struct Settings {
    std::string title = "Tavrel — Your AI agent workspace";
    std::filesystem::path folder;  // the profile folder: the page's storage and window.log live in it
    bool automation = false;       // lets WebKitWebDriver drive the window
    Videos videos{};               // set by run(), like the next one
    bool has_graphics_card = false;
};

class Window {
  public:
    explicit Window(Settings settings);
    ~Window();

    // Shows the window and returns when it was closed. Only on the main thread, once. Fails with the reason
    // when no window can be opened. False: the host still draws something for the page, and is needed until
    // the process ends.
    bool run(Host& host);

    // From here on: callable from any thread, also before run(); what comes early waits for the window.

    // Reaches the page as `window.dispatchEvent(new CustomEvent("tavrel-event", {detail: {event,
    // payload}}))`. The payload is JSON text.
    void emit(std::string event, std::string payload);
    void set_title(std::string title);
    void reload();
    void close();
    // Unless the page has a reason to stay open. `closes` is called on the window's thread when it has none.
    void ask_to_close(std::function<void()> closes);

    // A click on it brings the window to the front. Nothing happens where the desktop shows no notifications.
    void notify(std::string title, std::string body);

    bool has_focus() const;

    // These two wait, so not on the window's thread.

    // The token permits it to take the focus. False: it has closed or is about to.
    bool bring_to_front(const std::string& token);

    // Such a token for a program that the person starts from here; nothing where the desktop wants none.
    std::string permission_to_focus();

    // Whether the person proved to the system who they are. Nothing when it cannot ask them.
    std::optional<bool> ask_for_proof(const std::string& title, const std::string& language);

    // What the user chose; nothing when cancelled.
    std::vector<std::filesystem::path> choose(const platform::FileDialog& dialog);

  private:
    struct State;
    std::shared_ptr<State> state_;
};

}  // namespace window
