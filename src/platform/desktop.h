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
    std::string file_name;                // suggested when saving
    std::string filter_name;              // "Images"
    std::vector<std::string> extensions;  // without the dot; empty: all files
};

// Interface to the desktop: dialogs, notifications and other programs. The window, the headless host and the
// tests each implement it. May be called from any thread except the window's.
class Desktop {
  public:
    virtual ~Desktop() = default;

    // Opens a file, folder or web address with the user's default program. Returns false if none started.
    virtual bool open(const std::string& target) = 0;

    // Shows the item in the file manager. Never opens the item itself.
    virtual bool reveal(const std::filesystem::path& item) = 0;

    virtual void notify(const std::string& title, const std::string& body) = 0;

    // Whether the user is looking at the app right now and needs no notification.
    virtual bool is_app_focused() { return false; }

    // Like notify() above, with the route that the front end opens when the user clicks the notification.
    // Only the latest target is kept.
    void notify(const std::string& title, const std::string& body, Json target);
    Json take_notification_target();  // once and within 90 seconds, otherwise null

    // Allows the page to load this file, such as a video that it plays.
    void allow_for_page(const std::filesystem::path& file);
    bool is_allowed_for_page(const std::filesystem::path& file);

    // Shows the dialog and waits for the user. Returns an empty list if canceled. Fails with "File dialog
    // failed" if no dialog can be shown.
    virtual std::vector<std::filesystem::path> choose(const FileDialog& dialog) = 0;

    // Whether the system can verify the user's identity: "available", "not-set-up" or "no-device".
    virtual std::string user_verification_status() { return "no-device"; }

    // Asks the user to verify their identity, in a prompt above the window and in this language. Returns
    // false if they did not.
    virtual bool verify_user(const std::string& title, const std::string& language);

    virtual void restart() {}                      // the whole app
    virtual void request_restart() { restart(); }  // unless the page has a reason to stay open

  private:
    std::mutex mutex_;
    Json target_;
    std::int64_t notified_ = 0;
    std::set<std::filesystem::path> allowed_for_page_;
};

// Opens an http or https address in the user's browser. Refuses others, which could start a program.
void open_url(Desktop& desktop, const std::string& url);

}  // namespace platform
