#pragma once

#include <condition_variable>
#include <deque>

#include "browser/chromium.h"
#include "browser/input.h"
#include "browser/picture.h"
#include "browser/questions.h"

namespace browser {

// How a browser stands before the person, and whether an agent works in it.
struct Place {
    int width = 0, height = 0;  // of a page, in its own measure
    bool is_shown = false;
    bool is_used = false;
};

// One agent's running browser: its tabs, and the picture of the one in front.
class Browser {
  public:
    struct Start {
        std::filesystem::path program;
        std::filesystem::path profile;
        std::filesystem::path fetched;  // where downloads lie until they are complete
        std::string label;              // of the first tab; further ones have a number behind it
        double scale = 1;
        Place place;
    };
    // Who hears what happens there, on a thread of the browser's.
    struct Hears {
        std::function<void()> change;               // of the tabs, or of what a page asks
        std::function<void(std::int64_t)> picture;  // its number
        std::function<void(const Json&)> page;      // {copied} or {cursor}
        std::function<void(const std::filesystem::path& fetched, const std::string& name)> download;
        std::function<void()> broken_download;
    };
    Browser(const Start& start, Hears hears);
    ~Browser();
    void end();  // whoever still holds it learns that it has ended
    bool has_ended() const { return has_ended_; }

    const std::shared_ptr<DevTools>& devtools() const { return chromium_->devtools(); }
    std::string picture() const { return picture_.png(); }
    void stand(const Place& place);

    // By their labels. Each fails with the sentence for the person.
    Json list_tabs() const;
    std::string open_tab(const std::string& address);
    void select_tab(std::string_view label);
    void close_tab(std::string_view label);

    // Of the tab in front.
    std::string address() const;
    Json ways() const;  // {back, forward}: whether a page is there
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
    void free(const std::string& session);  // a page that holds up whatever leads away from it
    std::string page_to_leave();            // the session of the one in front
    Json page_away(int steps) const;        // the id of its history's entry there; null when there is none

    const Start start_;
    const Hears hears_;
    Picture picture_;
    Input input_;
    Questions questions_;

    mutable std::mutex mutex_;
    std::condition_variable_any changed_;
    std::deque<Json> messages_;  // that still have to be looked at
    std::vector<Tab> tabs_;
    std::string front_;                                       // the label of the tab in front
    std::map<std::string, std::string, std::less<>> frames_;  // sessions of other sites' pages within pages
    std::map<std::string, std::string, std::less<>> downloads_;  // under way, with their names
    Place place_;
    int numbered_ = 0;
    std::atomic<bool> has_ended_ = false;

    std::mutex arranging_;
    std::unique_ptr<Chromium> chromium_;
    std::jthread follower_;  // last: it uses what stands above
};

}  // namespace browser
