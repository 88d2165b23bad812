#pragma once

#include <cstdint>
#include <filesystem>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "base/json.h"

namespace platform {

struct FileDialog {
    enum Kind { open_file, open_files, open_folder, save_file } kind = open_file;
    std::string title;
    std::string file_name;                // proposed when saving
    std::string filter_name;              // "Images"
    std::vector<std::string> extensions;  // without the dot; empty: all files
};

// What only a desktop can do. The window, the headless host and the tests each bring their own. Every
// function may be called from any thread but the window's.
class Desktop {
  public:
    virtual ~Desktop() = default;

    // Opens a file, folder or web address with the user's program for it. False: nothing could be started.
    virtual bool open(const std::string& target) = 0;

    // Shows the item in the file manager and never starts it.
    virtual bool reveal(const std::filesystem::path& item) = 0;

    virtual void notify(const std::string& title, const std::string& body) = 0;

    // Whether the person has the app before them right now and needs no notification.
    virtual bool is_in_use() { return false; }

    // Says beside it where the front end goes when the person clicks the notification. The latest one counts.
    void notify(const std::string& title, const std::string& body, Json target);
    Json take_notification_target();  // once, and not after 90 seconds; null when there is none

    // From now on the page may load this one file, such as a video that it plays.
    void show_to_page(const std::filesystem::path& file);
    bool is_shown_to_page(const std::filesystem::path& file);

    // Waits for the user; nothing when cancelled. Fails with "File dialog failed" where none can be shown.
    virtual std::vector<std::filesystem::path> choose(const FileDialog& dialog) = 0;

    // Whether the system can have the person prove who they are: "available", "not-set-up" or "no-device".
    virtual std::string proof_of_person() { return "no-device"; }

    // Has them do so in a prompt above the window, in that language. False: they did not.
    virtual bool prove_person(const std::string& title, const std::string& language);

    virtual void restart() {}                     // the whole app
    virtual void ask_to_restart() { restart(); }  // unless the page has a reason to stay open

  private:
    std::mutex mutex_;
    Json target_;
    std::int64_t notified_ = 0;
    std::set<std::filesystem::path> shown_;
};

// Opens a plain http or https address in the user's browser and refuses everything else, so that nothing can
// start a program this way.
void open_web_address(Desktop& desktop, const std::string& address);

}  // namespace platform
