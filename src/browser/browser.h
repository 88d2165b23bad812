#pragma once

#include <condition_variable>
#include <deque>

#include "browser/chromium.h"
#include "browser/input.h"
#include "browser/questions.h"
#include "browser/screencast.h"

namespace browser {

// How a browser is shown to the user, and whether an agent uses it.
struct ViewState {
    int width = 0, height = 0;  // of a page, in CSS pixels
    bool is_shown = false;
    bool is_used = false;
};

// An agent's running browser: its tabs, and the picture of the active one.
class Browser {
  public:
    struct LaunchOptions {
        std::filesystem::path program;
        std::filesystem::path profile;
        std::filesystem::path incomplete_downloads;  // folder
        std::string label;                           // of the first tab; further ones append a number
        double scale = 1;
        ViewState view;
    };
    // Callbacks for browser events, called on a browser thread.
    struct Callbacks {
        std::function<void()> on_change;                   // the tabs or the pending questions have changed
        std::function<void(std::int64_t)> on_picture;      // there is a new picture with this number
        std::function<void(const Json&)> on_page_message;  // {copied} or {cursor}, reported by a page
        std::function<void(const std::filesystem::path& downloaded, const std::string& name)> on_download;
        std::function<void()> on_failed_download;
    };
    Browser(const LaunchOptions& options, Callbacks callbacks);
    ~Browser();
    void end();  // other owners then see has_ended()
    bool has_ended() const { return has_ended_; }

    const std::shared_ptr<DevTools>& devtools() const { return chromium_->devtools(); }
    std::string picture() const { return screencast_.png(); }
    void set_view(const ViewState& view);

    // Tabs are identified by their labels. These functions fail with a message for the user.
    Json list_tabs() const;
    std::string open_tab(const std::string& url);
    void select_tab(std::string_view label);
    void close_tab(std::string_view label);

    // These functions apply to the active tab.
    std::string url() const;
    Json history_state() const;  // {back, forward}: whether the history has such a page
    void navigate(const std::string& url);
    void navigate_history(int steps);
    void reload();

    Json input(const Json& events);
    void choose_option(int index);
    Json question() const { return questions_.first(); }
    std::optional<Questions::Question> remove_question(std::int64_t id);

  private:
    struct Tab {
        std::string label, target, session, url;
    };

    void on_message(const Json& message);
    void process_messages(const std::stop_token& stop);
    void handle_message(const Json& message);
    void handle_new_page(const Json& page);
    void handle_new_frame(const Json& params);
    void handle_url_change(const Json& page);
    void handle_closed_target(std::string_view target);
    void handle_download(std::string_view method, const Json& params);
    void handle_page_message(std::string_view text) const;
    void handle_activation(std::string_view session);

    void configure_session(const std::string& session) const;
    void update_windows();
    void update_windows(const ViewState& view, const std::vector<Tab>& tabs, const Tab& active_tab) const;
    void set_screencast(const Tab& tab, bool is_shown) const;
    void update_screencast();
    ViewState view() const;
    std::vector<Tab> tabs() const;
    Tab active_tab() const;                         // fails when there is none
    void unblock_page(const std::string& session);  // ends dialogs and scripts that block leaving the page
    std::string unblock_active_page();              // frees the active tab's page and returns its session
    Json history_entry(int steps) const;            // id of the history entry; null if there is none

    const LaunchOptions options_;
    const Callbacks callbacks_;
    Screencast screencast_;
    Input input_;
    Questions questions_;

    mutable std::mutex mutex_;
    std::condition_variable_any changed_;
    std::deque<Json> messages_;  // not yet processed by process_messages()
    std::vector<Tab> tabs_;
    std::string active_label_;                                // of the active tab
    std::map<std::string, std::string, std::less<>> frames_;  // sessions of cross-site iframes, by frame id
    std::map<std::string, std::string, std::less<>> downloads_;  // file names of running downloads, by id
    ViewState view_;
    int created_tabs_ = 0;
    std::atomic<bool> has_ended_ = false;

    std::mutex windows_mutex_;
    std::unique_ptr<Chromium> chromium_;
    std::jthread message_thread_;  // last member, since it uses the others
};

}  // namespace browser
