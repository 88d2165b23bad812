#include "browser/browser.h"

#include <algorithm>
#include <fmt/format.h>

#include "base/failure.h"
#include "base/text.h"
#include "browser/addresses.h"
#include "browser_texts.h"

namespace browser {

namespace {

constexpr std::size_t most_tabs = 8;
constexpr std::chrono::seconds time_to_open{10}, time_to_close{1};
constexpr const char* world = "tavrel";         // isolated world, invisible to the page's own scripts
constexpr const char* binding = "tavrelHears";  // through which texts/page.js calls the app

constexpr const char* not_open = "The browser is not open";
constexpr const char* tab_gone = "This tab is no longer open";

}  // namespace

Browser::Browser(const Start& start, Hears hears)
    : start_(start),
      hears_(std::move(hears)),
      picture_(hears_.picture),
      input_([this](std::string_view frame) {
          const std::lock_guard held{mutex_};
          const auto found = frames_.find(frame);
          return found == frames_.end() ? std::string{} : found->second;
      }),
      place_(start.place),
      chromium_(std::make_unique<Chromium>(start.program, start.profile, start.scale,
                                           [this](const Json& message) { hear(message); })) {
    follower_ = std::jthread{[this](const std::stop_token& stop) { follow(stop); }};
    devtools()->tell(
        "Browser.setDownloadBehavior",
        {{"behavior", "allowAndName"}, {"downloadPath", start_.fetched.string()}, {"eventsEnabled", true}});
    devtools()->tell("Target.setDiscoverTargets", {{"discover", true}});
    std::unique_lock held{mutex_};
    if (!changed_.wait_for(held, time_to_open, [&] { return !tabs_.empty() || has_ended_; }) || has_ended_)
        throw Failure{"it shows no page"};
}

Browser::~Browser() {
    end();
}

void Browser::end() {
    chromium_->end();
}

// Receives the browser's messages on the reader thread. Leaves everything that takes time to follow().
void Browser::hear(const Json& message) {
    const std::string_view method = base::text(message, "method");
    const std::string session{base::text(message, "sessionId")};
    if (method == "Page.screencastFrame") return picture_.take(*devtools(), message);
    if (method == "Fetch.requestPaused") {
        return devtools()->tell("Fetch.continueRequest",
                                {{"requestId", base::member(base::member(message, "params"), "requestId")}},
                                session);
    }
    {
        const std::lock_guard held{mutex_};
        if (message.is_null()) has_ended_ = true;
        messages_.push_back(message);
    }
    changed_.notify_all();
}

void Browser::follow(const std::stop_token& stop) {
    std::unique_lock held{mutex_};
    while (!stop.stop_requested()) {
        changed_.wait(held, stop, [&] { return !messages_.empty() || place_.is_shown; });
        if (!changed_.wait_for(held, stop, Picture::pause, [&] { return !messages_.empty(); })) {
            if (!place_.is_shown) continue;
            held.unlock();
            look_after_picture();
            held.lock();
            continue;
        }
        const Json message = std::move(messages_.front());
        messages_.pop_front();
        held.unlock();
        try {
            take(message);
        } catch (const std::exception&) {
            // The page was closed meanwhile, which another message reports.
        }
        held.lock();
    }
}

void Browser::look_after_picture() {
    if (picture_.is_unseen()) {
        Place place = this->place();
        place.is_shown = false;
        stand(place);
    } else if (picture_.changes_pace()) {
        for (const Tab& tab : tabs()) {
            watch(tab, false);
            watch(tab, true);  // sends the first picture immediately
        }
    }
}

void Browser::take(const Json& message) {
    if (message.is_null()) return hears_.change();
    const std::string_view method = base::text(message, "method");
    const Json& params = base::member(message, "params");
    if (method == "Target.targetCreated") take_new_page(base::member(params, "targetInfo"));
    if (method == "Target.targetInfoChanged") take_address(base::member(params, "targetInfo"));
    if (method == "Target.targetDestroyed") take_closed(base::text(params, "targetId"));
    if (method == "Target.attachedToTarget") take_new_frame(params);
    if (method == "Page.screencastVisibilityChanged" && base::flag(params, "visible"))
        come_to_front(base::text(message, "sessionId"));
    // A crash loses the commands that the page had not received yet, so they are sent again.
    if (method == "Inspector.targetReloadedAfterCrash")
        prepare(std::string{base::text(message, "sessionId")});
    if (method == "Runtime.bindingCalled") take_word_of_page(base::text(params, "payload"));
    if (method.starts_with("Browser.download")) take_download(method, params);
    const Questions::Person person{place().is_shown, input_.has_just_acted()};
    if (questions_.take(*devtools(), message, person)) hears_.change();
}

// Forwards a message of texts/page.js. Copied text is forwarded only if the user copied it, not an agent.
void Browser::take_word_of_page(std::string_view text) const {
    const auto told = base::read_json(text);
    if (told && (!told->contains("copied") || input_.has_just_acted())) hears_.page(*told);
}

Place Browser::place() const {
    const std::lock_guard held{mutex_};
    return place_;
}

// Adds a tab for a new page, including one that a page opens in a new window.
void Browser::take_new_page(const Json& page) {
    if (!base::is_text(page, "type", "page")) return;
    const std::string target{base::text(page, "targetId")};
    if (tabs().size() >= most_tabs) return devtools()->tell("Target.closeTarget", {{"targetId", target}});
    const Json attached = devtools()->ask("Target.attachToTarget", {{"targetId", target}, {"flatten", true}});
    const std::string session{base::text(attached, "sessionId")};
    prepare(session);
    devtools()->tell("Inspector.enable", Json::object(), session);  // reports crashes of the page
    {
        const std::lock_guard held{mutex_};
        front_ = numbered_ == 0 ? start_.label : fmt::format("{}-t{}", start_.label, numbered_);
        ++numbered_;
        tabs_.push_back({front_, target, session, std::string{base::text(page, "url")}});
    }
    changed_.notify_all();
    arrange();
    hears_.change();
}

// Registers a cross-site iframe, which has its own session like a page.
void Browser::take_new_frame(const Json& params) {
    const Json& frame = base::member(params, "targetInfo");
    if (!base::is_text(frame, "type", "iframe")) return;
    const std::string session{base::text(params, "sessionId")};
    {
        const std::lock_guard held{mutex_};
        frames_[std::string{base::text(frame, "targetId")}] = session;
    }
    prepare(session);
}

void Browser::take_address(const Json& page) {
    const std::string_view address = base::text(page, "url");
    {
        const std::lock_guard held{mutex_};
        const auto tab = std::ranges::find(tabs_, base::text(page, "targetId"), &Tab::target);
        // The address is empty for a moment during a navigation.
        if (tab == tabs_.end() || address.empty() || tab->address == address) return;
        tab->address = address;
    }
    hears_.change();
}

void Browser::take_closed(std::string_view target) {
    std::string session, next;
    {
        const std::lock_guard held{mutex_};
        if (const auto frame = frames_.find(target); frame != frames_.end()) frames_.erase(frame);
        const auto tab = std::ranges::find(tabs_, target, &Tab::target);
        if (tab == tabs_.end()) return;
        session = tab->session;
        const bool was_in_front = tab->label == front_;
        const auto behind = tabs_.erase(tab);
        if (was_in_front && !tabs_.empty()) {
            const Tab& followed_by = behind == tabs_.end() ? tabs_.back() : *behind;
            front_ = followed_by.label;
            next = followed_by.target;
        }
    }
    if (!next.empty()) devtools()->tell("Target.activateTarget", {{"targetId", next}});
    questions_.forget(session);
    changed_.notify_all();
    arrange();
    hears_.change();
}

void Browser::come_to_front(std::string_view session) {
    {
        const std::lock_guard held{mutex_};
        const auto tab = std::ranges::find(tabs_, session, &Tab::session);
        if (tab == tabs_.end() || tab->label == front_) return;
        front_ = tab->label;
    }
    arrange();
    hears_.change();
}

void Browser::take_download(std::string_view method, const Json& params) {
    const std::string id{base::text(params, "guid")};
    if (method == "Browser.downloadWillBegin") {
        downloads_[id] = base::text(params, "suggestedFilename");
        return;
    }
    const bool is_whole = base::is_text(params, "state", "completed");
    if (!is_whole && !base::is_text(params, "state", "canceled")) return;
    const std::string name = std::exchange(downloads_[id], {});
    downloads_.erase(id);
    is_whole ? hears_.download(start_.fetched / id, name) : hears_.broken_download();
}

void Browser::prepare(const std::string& session) const {
    const auto tell = [&](const char* method, Json params = Json::object()) {
        devtools()->tell(method, std::move(params), session);
    };
    tell("Page.enable");
    tell("Page.setInterceptFileChooserDialog", {{"enabled", true}});
    tell("Fetch.enable", {{"handleAuthRequests", true}, {"patterns", Json::array({{{"urlPattern", "*"}}})}});
    tell("WebAuthn.enable");  // otherwise it asks for a passkey in an invisible dialog
    tell("Runtime.enable");
    tell("Runtime.addBinding", {{"name", binding}, {"executionContextName", world}});
    tell("Page.addScriptToEvaluateOnNewDocument",
         {{"worldName", world}, {"runImmediately", true}, {"source", texts::page}});
    tell("Target.setAutoAttach",
         {{"autoAttach", true}, {"waitForDebuggerOnStart", false}, {"flatten", true}});
    if (place().is_used) tell("Emulation.setFocusEmulationEnabled", {{"enabled", true}});
}

void Browser::stand(const Place& place) {
    bool was_used = false;
    {
        const std::lock_guard held{mutex_};
        was_used = std::exchange(place_, place).is_used;
    }
    changed_.notify_all();
    if (place.is_used != was_used) {
        // A hidden page runs at full speed only if it believes that it has the focus.
        for (const Tab& tab : tabs())
            devtools()->tell("Emulation.setFocusEmulationEnabled", {{"enabled", place.is_used}}, tab.session);
    }
    arrange();
}

void Browser::arrange() {
    const std::lock_guard alone{arranging_};
    std::unique_lock held{mutex_};
    const Place place = place_;
    const std::vector<Tab> tabs = tabs_;
    const std::string label = front_;
    held.unlock();
    try {
        if (!tabs.empty()) arrange(place, tabs, *std::ranges::find(tabs, label, &Tab::label));
    } catch (const Failure&) {
        // A tab was closed meanwhile. The message about it triggers arrange() again.
    }
}

// Sets the size of each window and minimizes those that the user doesn't see. While an agent uses the
// browser, none is minimized: such a page hardly renders, and clicks would take seconds.
void Browser::arrange(const Place& place, const std::vector<Tab>& tabs, const Tab& front) const {
    const auto window_of = [&](const Tab& tab) {
        return devtools()->ask("Browser.getWindowForTarget", {{"targetId", tab.target}});
    };
    const auto tell = [&](const char* method, const Json& window, Json params) {
        params["windowId"] = base::member(window, "windowId");
        devtools()->tell(method, std::move(params));
    };
    const Json in_front = window_of(front);
    for (const Tab& tab : tabs) {
        const Json window = window_of(tab);
        const bool is_seen = place.is_shown && window["windowId"] == in_front["windowId"];
        const bool is_away = base::is_text(base::member(window, "bounds"), "windowState", "minimized");
        if (is_away && (is_seen || place.is_used))
            tell("Browser.setWindowBounds", window, {{"bounds", {{"windowState", "normal"}}}});
        if (is_seen) {
            tell("Browser.setContentsSize", window, {{"width", place.width}, {"height", place.height}});
        } else if (!is_away) {
            tell("Browser.setContentsSize", window,
                 {{"width", std::max(place.width, usual_width)},
                  {"height", std::max(place.height, usual_height)}});
            if (!place.is_used)
                tell("Browser.setWindowBounds", window, {{"bounds", {{"windowState", "minimized"}}}});
        }
        // Each watched tab reports when it becomes active; only the active one sends pictures.
        watch(tab, place.is_shown);
    }
}

void Browser::watch(const Tab& tab, bool is_shown) const {
    if (!is_shown) return devtools()->tell("Page.stopScreencast", Json::object(), tab.session);
    devtools()->tell("Page.startScreencast", {{"format", "png"}, {"everyNthFrame", picture_.pace()}},
                     tab.session);
}

std::vector<Browser::Tab> Browser::tabs() const {
    const std::lock_guard held{mutex_};
    return tabs_;
}

Browser::Tab Browser::front() const {
    const std::lock_guard held{mutex_};
    const auto tab = std::ranges::find(tabs_, front_, &Tab::label);
    if (tab == tabs_.end() || has_ended_) throw Failure{not_open};
    return *tab;
}

Json Browser::list_tabs() const {
    const std::lock_guard held{mutex_};
    Json list = Json::array();
    for (const Tab& tab : tabs_) {
        list.push_back({{"id", tab.label},
                        {"url", tab.address},
                        {"site", site_of(tab.address)},
                        {"active", tab.label == front_}});
    }
    return list;
}

std::string Browser::open_tab(const std::string& address) {
    if (tabs().size() >= most_tabs) throw Failure{"The browser keeps at most 8 tabs; close one first"};
    const Json made = base::or_say("Cannot open the tab: the browser refused", [&] {
        return devtools()->ask("Target.createTarget", {{"url", "about:blank"}});
    });
    std::unique_lock held{mutex_};
    const auto tab = [&] { return std::ranges::find(tabs_, base::text(made, "targetId"), &Tab::target); };
    if (!changed_.wait_for(held, time_to_open, [&] { return tab() != tabs_.end() || has_ended_; }) ||
        has_ended_)
        throw Failure{"Cannot open the tab: it did not appear"};
    tab()->address = address;
    const Tab opened = *tab();
    held.unlock();
    // The page is loaded only now that its events are reported. An alert before that would block it unseen.
    devtools()->tell("Page.navigate", {{"url", address}}, opened.session);
    return opened.label;
}

void Browser::select_tab(std::string_view label) {
    std::string target;
    {
        const std::lock_guard held{mutex_};
        const auto tab = std::ranges::find(tabs_, label, &Tab::label);
        if (tab == tabs_.end()) throw Failure{tab_gone};
        front_ = label;
        target = tab->target;
    }
    devtools()->tell("Target.activateTarget", {{"targetId", target}});
    arrange();
}

void Browser::close_tab(std::string_view label) {
    const std::vector<Tab> all = tabs();
    const auto tab = std::ranges::find(all, label, &Tab::label);
    if (tab == all.end()) throw Failure{tab_gone};
    if (all.size() == 1) throw Failure{"This is the last tab; close the browser instead"};
    free(tab->session);
    devtools()->tell("Page.close", Json::object(), tab->session);
    // The page may first ask whether to discard unsaved input.
    std::unique_lock held{mutex_};
    changed_.wait_for(held, time_to_close,
                      [&] { return std::ranges::count(tabs_, label, &Tab::label) == 0; });
}

std::string Browser::address() const {
    return front().address;
}

void Browser::free(const std::string& session) {
    const bool asks = questions_.leave(session);
    if (asks) {
        devtools()->tell("Page.handleJavaScriptDialog", {{"accept", false}}, session);
    } else if (!question().is_null()) {
        return;  // a page is waiting for the user's answer
    }
    if (devtools()->free_page(session) || !asks || devtools()->free_page(session)) return;
    // Only a crash ends a script that opens dialogs endlessly. The crash is reported when the next page
    // loads.
    constexpr std::chrono::seconds time_to_crash{1};
    try {
        devtools()->ask("Page.crash", Json::object(), session, time_to_crash);
    } catch (const Failure&) {
        // Expected, since a crashed page doesn't answer.
    }
}

std::string Browser::page_to_leave() {
    const std::string session = front().session;
    free(session);
    return session;
}

Json Browser::page_away(int steps) const {
    const Json history = devtools()->ask("Page.getNavigationHistory", Json::object(), front().session);
    const Json& pages = base::array(history, "entries");
    const std::int64_t at = base::integer(history, "currentIndex") + steps;
    if (at < 0 || at >= static_cast<std::int64_t>(pages.size())) return nullptr;
    const Json& page = pages[static_cast<std::size_t>(at)];
    // The first entry is the blank page that the browser starts with.
    return at == 0 && base::is_text(page, "url", "about:blank") ? Json() : base::member(page, "id");
}

Json Browser::ways() const {
    try {
        return {{"back", !page_away(-1).is_null()}, {"forward", !page_away(1).is_null()}};
    } catch (const Failure&) {
        return {{"back", false}, {"forward", false}};  // fails for a moment during a navigation
    }
}

void Browser::go(int steps) {
    const Json page = page_away(steps);
    if (!page.is_null())
        devtools()->tell("Page.navigateToHistoryEntry", {{"entryId", page}}, page_to_leave());
}

void Browser::navigate(const std::string& address) {
    devtools()->tell("Page.navigate", {{"url", address}}, page_to_leave());
}

void Browser::reload() {
    devtools()->tell("Page.reload", Json::object(), page_to_leave());
}

Json Browser::input(const Json& events) {
    return input_.send(*devtools(), front().session, events);
}

void Browser::choose(int index) {
    input_.choose(*devtools(), index);
}

std::optional<Questions::Question> Browser::take_question(std::int64_t id) {
    auto question = questions_.take_out(id);
    if (question) hears_.change();
    return question;
}

}  // namespace browser
