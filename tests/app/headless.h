#pragma once

#include <condition_variable>
#include <filesystem>
#include <functional>
#include <list>
#include <mutex>
#include <optional>
#include <string>
#include <thread>

#include "base/json.h"
#include "platform/child.h"
#include "platform/output_tail.h"

// The real program without its window, in a home of its own. What the test redirects (standins/redirects.h)
// is redirected there too. Whatever is waited for has to come within a minute; after that the test fails with
// what was missing.
class Headless {
  public:
    struct Settings {
        std::filesystem::path home;         // empty: a new one that goes with this object
        platform::Environment environment;  // beside HOME, XDG_DATA_HOME and PATH, or instead of them
        std::vector<std::string> arguments;
    };
    Headless() : Headless(Settings{}) {}
    explicit Headless(const Settings& settings);
    ~Headless();

    // The result; a refusal is a Failure with its sentence.
    Json call(const std::string& command, const Json& arguments = Json::object());
    std::string refusal(const std::string& command, const Json& arguments = Json::object());

    // In two steps, for calls that last.
    int send(const std::string& command, const Json& arguments = Json::object());
    Json answer(int id);  // as it came: with "result" or "error"

    void send_line(const std::string& line);
    void answer_next_dialog(const Json& paths) { send_line(base::write_json({{"dialog", paths}})); }

    // The next line that fits, also among those that came before. Each is given once.
    Json next(const std::function<bool(const Json& line)>& fits, const std::string& what);
    Json event(const std::string& name);        // its payload
    Json shown(const std::string& on_desktop);  // "open", "reveal", "notify", "dialog" or "show"

    int end();                                        // no more calls: the exit status
    void kill();                                      // as the system would
    std::string errors() { return errors_->wait(); }  // what it said there; waits for its end

    std::filesystem::path home() const { return home_; }
    std::filesystem::path folder() const {
        return home_ / "data/com.quarnworkspace.desktop";
    }  // the profile's

  private:
    void read();

    bool owns_home_ = false;
    std::filesystem::path home_;
    std::optional<platform::Child> program_;
    std::optional<platform::OutputTail> errors_;
    std::mutex mutex_;
    std::condition_variable arrived_;
    std::list<Json> lines_;
    bool ended_ = false;
    int last_id_ = 0;
    std::thread reader_;
};
