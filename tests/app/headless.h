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

// Runs the real program without its window, in a separate home folder. The test's redirects
// (standins/redirects.h) apply to it too. Every wait times out after three minutes and then fails the test,
// naming what was missing.
class HeadlessApp {
  public:
    struct Settings {
        std::filesystem::path home;         // empty: a temporary one, removed with this object
        platform::Environment environment;  // added to HOME, XDG_DATA_HOME and PATH, or replacing them
        std::vector<std::string> arguments;
    };
    HeadlessApp() : HeadlessApp(Settings{}) {}
    explicit HeadlessApp(const Settings& settings);
    ~HeadlessApp();

    // Returns the command's result. Throws a Failure with the error message if the command is refused.
    Json call(const std::string& command, const Json& arguments = Json::object());
    std::string error_from(const std::string& command, const Json& arguments = Json::object());

    // Like call(), but in two steps, for commands that take long.
    int send(const std::string& command, const Json& arguments = Json::object());
    Json wait_for_answer(int id);  // the whole reply, with "result" or "error"

    void send_line(const std::string& line);
    void answer_next_dialog(const Json& paths) { send_line(base::serialize_json({{"dialog", paths}})); }

    // Waits for an output line that `matches` accepts, including earlier ones. Returns each line only once.
    Json wait_for_line(const std::function<bool(const Json& line)>& matches, const std::string& what);
    Json wait_for_event(const std::string& name);  // returns its payload
    Json desktop_call(const std::string& action);  // "open", "reveal", "notify", "dialog" or "show"

    int finish();                                     // closes the input; returns the exit status
    void kill();                                      // with SIGKILL
    std::string errors() { return errors_->wait(); }  // its error output, once it has ended

    std::filesystem::path home() const { return home_; }
    // Returns the profile folder.
    std::filesystem::path folder() const { return home_ / "data/com.quarnworkspace.desktop"; }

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
