#pragma once

#include <condition_variable>
#include <deque>

#include "browser/chromium.h"
#include "browser/input.h"
#include "browser/picture.h"
#include "browser/questions.h"

namespace browser {

// How a browser is shown to the user, and whether an agent uses it.
struct Place {
    int width = 0, height = 0;  // of a page, in CSS pixels
    bool is_shown = false;
    bool is_used = false;
};

// An agent's running browser: its tabs, and the picture of the active one.
class Browser {
  public:
    struct Start {
        std::filesystem::path program;
        std::filesystem::path profile;
        std::filesystem::path fetched;  // folder for incomplete downloads
        std::string label;              // of the first tab; further ones append a number
        double scale = 1;
        Place place;
    };
    // Callbacks for browser events, called on a browser thread.
    struct Hears {
        std::function<void()> change;               // the tabs or the pending questions have changed
        std::function<void(std::int64_t)> picture;  // there is a new picture with this number
        std::function<void(const Json&)> page;      // {copied} or {cursor}, reported by a page
        std::function<void(const std::filesystem::path& fetched, const std::string& name)> download;
        std::function<void()> broken_download;
    };
    Browser(const Start& start, Hears hears);
    ~Browser();
    void end();  // other owners then see has_ended()
    bool has_ended() const { return has_ended_; }

    const std::shared_ptr<DevTools>& devtools() const { return chromium_->devtools(); }
    std::string picture() const { return picture_.png(); }
    void stand(const Place& place);

    // Tabs are identified by their labels. These functions fail with a message for the user.
    Json list_tabs() const;
    std::string open_tab(const std::string& address);
    void select_tab(std::string_view label);
    void close_tab(std::string_view label);

    // These functions apply to the active tab.
    std::string address() const;
    Json ways() const;  // {back, forward}: whether the history has such a page
    void navigate(const std::string& address);
    void go(int steps);
    void reload();

    Json input(const Json& events);
    void choose(int index);
    Json question() const { return questions_.first(); }
    std::optional<Questions::Question> take_question(std::int64_t id);

  private:
    struct Tab {
        std::string label, target, session, address;
    };

    void hear(const Json& message);
    void follow(const std::stop_token& stop);
    void take(const Json& message);
    void take_new_page(const Json& page);
    void take_new_frame(const Json& params);
    void take_address(const Json& page);
    void take_closed(std::string_view target);
    void take_download(std::string_view method, const Json& params);
    void take_word_of_page(std::string_view text) const;
    void come_to_front(std::string_view session);

    void prepare(const std::string& session) const;
    void arrange();
    void arrange(const Place& place, const std::vector<Tab>& tabs, const Tab& front) const;
    void watch(const Tab& tab, bool is_shown) const;
    void look_after_picture();
    Place place() const;
    std::vector<Tab> tabs() const;
    Tab front() const;                      // fails when there is none
    void free(const std::string& session);  // ends dialogs and scripts that block leaving the page
    std::string page_to_leave();            // frees the active tab's page and returns its session
    Json page_away(int steps) const;        // id of the history entry; null if there is none

    const Start start_;
    const Hears hears_;
    Picture picture_;
    Input input_;
    Questions questions_;

    mutable std::mutex mutex_;
    std::condition_variable_any changed_;
    std::deque<Json> messages_;  // not yet processed by follow()
    std::vector<Tab> tabs_;
    std::string front_;                                       // label of the active tab
    std::map<std::string, std::string, std::less<>> frames_;  // sessions of cross-site iframes, by frame id
    std::map<std::string, std::string, std::less<>> downloads_;  // file names of running downloads, by id
    Place place_;
    int numbered_ = 0;
    std::atomic<bool> has_ended_ = false;

    std::mutex arranging_;
    std::unique_ptr<Chromium> chromium_;
    std::jthread follower_;  // last member, since it uses the others
};

}  // namespace browser
