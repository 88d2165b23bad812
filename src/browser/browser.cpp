#include "browser/browser.h"

#include <algorithm>
#include <fmt/format.h>

#include "base/failure.h"
#include "base/text.h"
#include "browser/urls.h"
#include "browser_texts.h"

namespace browser {

namespace {

constexpr std::size_t max_tabs = 8;
constexpr std::chrono::seconds open_timeout{10}, close_timeout{1};
constexpr const char* world = "tavrel";          // isolated world, invisible to the page's own scripts
constexpr const char* binding = "tavrelReport";  // through which texts/page.js calls the app

constexpr const char* not_open = "The browser is not open";
constexpr const char* tab_gone = "This tab is no longer open";

}  // namespace

Browser::Browser(const LaunchOptions& options, Callbacks callbacks)
    : options_(options),
      callbacks_(std::move(callbacks)),
      screencast_(callbacks_.on_picture),
      input_([this](std::string_view frame) {
          const std::lock_guard lock{mutex_};
          const auto found = frames_.find(frame);
          return found == frames_.end() ? std::string{} : found->second;
      }),
      view_(options.view),
      chromium_(std::make_unique<Chromium>(options.program, options.profile, options.scale,
                                           [this](const Json& message) { on_message(message); })) {
    message_thread_ = std::jthread{[this](const std::stop_token& stop) { process_messages(stop); }};
    devtools()->send("Browser.setDownloadBehavior", {{"behavior", "allowAndName"},
                                                     {"downloadPath", options_.incomplete_downloads.string()},
                                                     {"eventsEnabled", true}});
    devtools()->send("Target.setDiscoverTargets", {{"discover", true}});
    std::unique_lock lock{mutex_};
    if (!changed_.wait_for(lock, open_timeout, [&] { return !tabs_.empty() || has_ended_; }) || has_ended_)
        throw Failure{"it shows no page"};
}

Browser::~Browser() {
    end();
}

void Browser::end() {
    chromium_->end();
}

// Receives the browser's messages on the reader thread. Leaves everything that takes time to
// process_messages().
void Browser::on_message(const Json& message) {
    const std::string_view method = base::text(message, "method");
    const std::string session{base::text(message, "sessionId")};
    if (method == "Page.screencastFrame") return screencast_.receive_frame(*devtools(), message);
    if (method == "Fetch.requestPaused") {
        return devtools()->send("Fetch.continueRequest",
                                {{"requestId", base::member(base::member(message, "params"), "requestId")}},
                                session);
    }
    {
        const std::lock_guard lock{mutex_};
        if (message.is_null()) has_ended_ = true;
        messages_.push_back(message);
    }
    changed_.notify_all();
}

void Browser::process_messages(const std::stop_token& stop) {
    std::unique_lock lock{mutex_};
    while (!stop.stop_requested()) {
        changed_.wait(lock, stop, [&] { return !messages_.empty() || view_.is_shown; });
        if (!changed_.wait_for(lock, stop, Screencast::check_interval, [&] { return !messages_.empty(); })) {
            if (!view_.is_shown) continue;
            lock.unlock();
            update_screencast();
            lock.lock();
            continue;
        }
        const Json message = std::move(messages_.front());
        messages_.pop_front();
        lock.unlock();
        try {
            handle_message(message);
        } catch (const std::exception&) {
            // The page was closed meanwhile, which another message reports.
        }
        lock.lock();
    }
}

void Browser::update_screencast() {
    if (screencast_.is_unwatched()) {
        ViewState view = this->view();
        view.is_shown = false;
        set_view(view);
    } else if (screencast_.update_frame_interval()) {
        for (const Tab& tab : tabs()) {
            set_screencast(tab, false);
            set_screencast(tab, true);  // sends the first picture immediately
        }
    }
}

void Browser::handle_message(const Json& message) {
    if (message.is_null()) return callbacks_.on_change();
    const std::string_view method = base::text(message, "method");
    const Json& params = base::member(message, "params");
    if (method == "Target.targetCreated") handle_new_page(base::member(params, "targetInfo"));
    if (method == "Target.targetInfoChanged") handle_url_change(base::member(params, "targetInfo"));
    if (method == "Target.targetDestroyed") handle_closed_target(base::text(params, "targetId"));
    if (method == "Target.attachedToTarget") handle_new_frame(params);
    if (method == "Page.screencastVisibilityChanged" && base::flag(params, "visible"))
        handle_activation(base::text(message, "sessionId"));
    // A crash loses the commands that the page had not received yet, so they are sent again.
    if (method == "Inspector.targetReloadedAfterCrash")
        configure_session(std::string{base::text(message, "sessionId")});
    if (method == "Runtime.bindingCalled") handle_page_message(base::text(params, "payload"));
    if (method.starts_with("Browser.download")) handle_download(method, params);
    const Questions::UserActivity user{view().is_shown, input_.has_just_acted()};
    if (questions_.handle_message(*devtools(), message, user)) callbacks_.on_change();
}

// Forwards a message of texts/page.js. Copied text is forwarded only if the user copied it, not an agent.
void Browser::handle_page_message(std::string_view text) const {
    const auto page_message = base::parse_json(text);
    if (page_message && (!page_message->contains("copied") || input_.has_just_acted()))
        callbacks_.on_page_message(*page_message);
}

ViewState Browser::view() const {
    const std::lock_guard lock{mutex_};
    return view_;
}

// Adds a tab for a new page, including one that a page opens in a new window.
void Browser::handle_new_page(const Json& page) {
    if (!base::text_equals(page, "type", "page")) return;
    const std::string target{base::text(page, "targetId")};
    if (tabs().size() >= max_tabs) return devtools()->send("Target.closeTarget", {{"targetId", target}});
    const Json attached =
        devtools()->call("Target.attachToTarget", {{"targetId", target}, {"flatten", true}});
    const std::string session{base::text(attached, "sessionId")};
    configure_session(session);
    devtools()->send("Inspector.enable", Json::object(), session);  // reports crashes of the page
    {
        const std::lock_guard lock{mutex_};
        active_label_ =
            created_tabs_ == 0 ? options_.label : fmt::format("{}-t{}", options_.label, created_tabs_);
        ++created_tabs_;
        tabs_.push_back({active_label_, target, session, std::string{base::text(page, "url")}});
    }
    changed_.notify_all();
    update_windows();
    callbacks_.on_change();
}

// Registers a cross-site iframe, which has its own session like a page.
void Browser::handle_new_frame(const Json& params) {
    const Json& frame = base::member(params, "targetInfo");
    if (!base::text_equals(frame, "type", "iframe")) return;
    const std::string session{base::text(params, "sessionId")};
    {
        const std::lock_guard lock{mutex_};
        frames_[std::string{base::text(frame, "targetId")}] = session;
    }
    configure_session(session);
}

void Browser::handle_url_change(const Json& page) {
    const std::string_view url = base::text(page, "url");
    {
        const std::lock_guard lock{mutex_};
        const auto tab = std::ranges::find(tabs_, base::text(page, "targetId"), &Tab::target);
        // The address is empty for a moment during a navigation.
        if (tab == tabs_.end() || url.empty() || tab->url == url) return;
        tab->url = url;
    }
    callbacks_.on_change();
}

void Browser::handle_closed_target(std::string_view target) {
    std::string session, next;
    {
        const std::lock_guard lock{mutex_};
        if (const auto frame = frames_.find(target); frame != frames_.end()) frames_.erase(frame);
        const auto tab = std::ranges::find(tabs_, target, &Tab::target);
        if (tab == tabs_.end()) return;
        session = tab->session;
        const bool was_active = tab->label == active_label_;
        const auto next_tab = tabs_.erase(tab);
        if (was_active && !tabs_.empty()) {
            const Tab& new_active_tab = next_tab == tabs_.end() ? tabs_.back() : *next_tab;
            active_label_ = new_active_tab.label;
            next = new_active_tab.target;
        }
    }
    if (!next.empty()) devtools()->send("Target.activateTarget", {{"targetId", next}});
    questions_.remove_for_page(session);
    changed_.notify_all();
    update_windows();
    callbacks_.on_change();
}

void Browser::handle_activation(std::string_view session) {
    {
        const std::lock_guard lock{mutex_};
        const auto tab = std::ranges::find(tabs_, session, &Tab::session);
        if (tab == tabs_.end() || tab->label == active_label_) return;
        active_label_ = tab->label;
    }
    update_windows();
    callbacks_.on_change();
}

void Browser::handle_download(std::string_view method, const Json& params) {
    const std::string id{base::text(params, "guid")};
    if (method == "Browser.downloadWillBegin") {
        downloads_[id] = base::text(params, "suggestedFilename");
        return;
    }
    const bool is_complete = base::text_equals(params, "state", "completed");
    if (!is_complete && !base::text_equals(params, "state", "canceled")) return;
    const std::string name = std::exchange(downloads_[id], {});
    downloads_.erase(id);
    is_complete ? callbacks_.on_download(options_.incomplete_downloads / id, name)
                : callbacks_.on_failed_download();
}

void Browser::configure_session(const std::string& session) const {
    const auto send_command = [&](const char* method, Json params = Json::object()) {
        devtools()->send(method, std::move(params), session);
    };
    send_command("Page.enable");
    send_command("Page.setInterceptFileChooserDialog", {{"enabled", true}});
    send_command("Fetch.enable",
                 {{"handleAuthRequests", true}, {"patterns", Json::array({{{"urlPattern", "*"}}})}});
    send_command("WebAuthn.enable");  // otherwise it asks for a passkey in an invisible dialog
    send_command("Runtime.enable");
    send_command("Runtime.addBinding", {{"name", binding}, {"executionContextName", world}});
    send_command("Page.addScriptToEvaluateOnNewDocument",
                 {{"worldName", world}, {"runImmediately", true}, {"source", texts::page}});
    send_command("Target.setAutoAttach",
                 {{"autoAttach", true}, {"waitForDebuggerOnStart", false}, {"flatten", true}});
    if (view().is_used) send_command("Emulation.setFocusEmulationEnabled", {{"enabled", true}});
}

void Browser::set_view(const ViewState& view) {
    bool was_used = false;
    {
        const std::lock_guard lock{mutex_};
        was_used = std::exchange(view_, view).is_used;
    }
    changed_.notify_all();
    if (view.is_used != was_used) {
        // A hidden page runs at full speed only if it believes that it has the focus.
        for (const Tab& tab : tabs())
            devtools()->send("Emulation.setFocusEmulationEnabled", {{"enabled", view.is_used}}, tab.session);
    }
    update_windows();
}

void Browser::update_windows() {
    const std::lock_guard windows_lock{windows_mutex_};
    std::unique_lock lock{mutex_};
    const ViewState view = view_;
    const std::vector<Tab> tabs = tabs_;
    const std::string label = active_label_;
    lock.unlock();
    try {
        if (!tabs.empty()) update_windows(view, tabs, *std::ranges::find(tabs, label, &Tab::label));
    } catch (const Failure&) {
        // A tab was closed meanwhile. The message about it triggers update_windows() again.
    }
}

// Sets the size of each window and minimizes those that the user doesn't see. While an agent uses the
// browser, none is minimized: such a page hardly renders, and clicks would take seconds.
void Browser::update_windows(const ViewState& view, const std::vector<Tab>& tabs,
                             const Tab& active_tab) const {
    const auto window_of = [&](const Tab& tab) {
        return devtools()->call("Browser.getWindowForTarget", {{"targetId", tab.target}});
    };
    const auto send_command = [&](const char* method, const Json& window, Json params) {
        params["windowId"] = base::member(window, "windowId");
        devtools()->send(method, std::move(params));
    };
    const Json active_window = window_of(active_tab);
    for (const Tab& tab : tabs) {
        const Json window = window_of(tab);
        const bool is_seen = view.is_shown && window["windowId"] == active_window["windowId"];
        const bool is_minimized =
            base::text_equals(base::member(window, "bounds"), "windowState", "minimized");
        if (is_minimized && (is_seen || view.is_used))
            send_command("Browser.setWindowBounds", window, {{"bounds", {{"windowState", "normal"}}}});
        if (is_seen) {
            send_command("Browser.setContentsSize", window, {{"width", view.width}, {"height", view.height}});
        } else if (!is_minimized) {
            send_command("Browser.setContentsSize", window,
                         {{"width", std::max(view.width, default_width)},
                          {"height", std::max(view.height, default_height)}});
            if (!view.is_used)
                send_command("Browser.setWindowBounds", window, {{"bounds", {{"windowState", "minimized"}}}});
        }
        // Each watched tab reports when it becomes active; only the active one sends pictures.
        set_screencast(tab, view.is_shown);
    }
}

void Browser::set_screencast(const Tab& tab, bool is_shown) const {
    if (!is_shown) return devtools()->send("Page.stopScreencast", Json::object(), tab.session);
    devtools()->send("Page.startScreencast",
                     {{"format", "png"}, {"everyNthFrame", screencast_.frame_interval()}}, tab.session);
}

std::vector<Browser::Tab> Browser::tabs() const {
    const std::lock_guard lock{mutex_};
    return tabs_;
}

Browser::Tab Browser::active_tab() const {
    const std::lock_guard lock{mutex_};
    const auto tab = std::ranges::find(tabs_, active_label_, &Tab::label);
    if (tab == tabs_.end() || has_ended_) throw Failure{not_open};
    return *tab;
}

Json Browser::list_tabs() const {
    const std::lock_guard lock{mutex_};
    Json list = Json::array();
    for (const Tab& tab : tabs_) {
        list.push_back({{"id", tab.label},
                        {"url", tab.url},
                        {"site", site_of(tab.url)},
                        {"active", tab.label == active_label_}});
    }
    return list;
}

std::string Browser::open_tab(const std::string& url) {
    if (tabs().size() >= max_tabs) throw Failure{"The browser keeps at most 8 tabs; close one first"};
    const Json made = base::or_fail("Cannot open the tab: the browser refused", [&] {
        return devtools()->call("Target.createTarget", {{"url", "about:blank"}});
    });
    std::unique_lock lock{mutex_};
    const auto tab = [&] { return std::ranges::find(tabs_, base::text(made, "targetId"), &Tab::target); };
    if (!changed_.wait_for(lock, open_timeout, [&] { return tab() != tabs_.end() || has_ended_; }) ||
        has_ended_)
        throw Failure{"Cannot open the tab: it did not appear"};
    tab()->url = url;
    const Tab opened = *tab();
    lock.unlock();
    // The page is loaded only now that its events are reported. An alert before that would block it unseen.
    devtools()->send("Page.navigate", {{"url", url}}, opened.session);
    return opened.label;
}

void Browser::select_tab(std::string_view label) {
    std::string target;
    {
        const std::lock_guard lock{mutex_};
        const auto tab = std::ranges::find(tabs_, label, &Tab::label);
        if (tab == tabs_.end()) throw Failure{tab_gone};
        active_label_ = label;
        target = tab->target;
    }
    devtools()->send("Target.activateTarget", {{"targetId", target}});
    update_windows();
}

void Browser::close_tab(std::string_view label) {
    const std::vector<Tab> all = tabs();
    const auto tab = std::ranges::find(all, label, &Tab::label);
    if (tab == all.end()) throw Failure{tab_gone};
    if (all.size() == 1) throw Failure{"This is the last tab; close the browser instead"};
    unblock_page(tab->session);
    devtools()->send("Page.close", Json::object(), tab->session);
    // The page may first ask whether to discard unsaved input.
    std::unique_lock lock{mutex_};
    changed_.wait_for(lock, close_timeout,
                      [&] { return std::ranges::count(tabs_, label, &Tab::label) == 0; });
}

std::string Browser::url() const {
    return active_tab().url;
}

void Browser::unblock_page(const std::string& session) {
    const bool has_dialog = questions_.suppress_dialogs(session);
    if (has_dialog) {
        devtools()->send("Page.handleJavaScriptDialog", {{"accept", false}}, session);
    } else if (!question().is_null()) {
        return;  // a page is waiting for the user's answer
    }
    if (devtools()->terminate_hanging_script(session) || !has_dialog ||
        devtools()->terminate_hanging_script(session))
        return;
    // Only a crash ends a script that opens dialogs endlessly. The crash is reported when the next page
    // loads.
    constexpr std::chrono::seconds crash_timeout{1};
    try {
        devtools()->call("Page.crash", Json::object(), session, crash_timeout);
    } catch (const Failure&) {
        // Expected, since a crashed page doesn't answer.
    }
}

std::string Browser::unblock_active_page() {
    const std::string session = active_tab().session;
    unblock_page(session);
    return session;
}

Json Browser::history_entry(int steps) const {
    const Json history = devtools()->call("Page.getNavigationHistory", Json::object(), active_tab().session);
    const Json& pages = base::array(history, "entries");
    const std::int64_t at = base::integer(history, "currentIndex") + steps;
    if (at < 0 || at >= static_cast<std::int64_t>(pages.size())) return nullptr;
    const Json& page = pages[static_cast<std::size_t>(at)];
    // The first entry is the blank page that the browser starts with.
    return at == 0 && base::text_equals(page, "url", "about:blank") ? Json() : base::member(page, "id");
}

Json Browser::history_state() const {
    try {
        return {{"back", !history_entry(-1).is_null()}, {"forward", !history_entry(1).is_null()}};
    } catch (const Failure&) {
        return {{"back", false}, {"forward", false}};  // fails for a moment during a navigation
    }
}

void Browser::navigate_history(int steps) {
    const Json page = history_entry(steps);
    if (!page.is_null())
        devtools()->send("Page.navigateToHistoryEntry", {{"entryId", page}}, unblock_active_page());
}

void Browser::navigate(const std::string& url) {
    devtools()->send("Page.navigate", {{"url", url}}, unblock_active_page());
}

void Browser::reload() {
    devtools()->send("Page.reload", Json::object(), unblock_active_page());
}

Json Browser::input(const Json& events) {
    return input_.send(*devtools(), active_tab().session, events);
}

void Browser::choose_option(int index) {
    input_.choose_option(*devtools(), index);
}

std::optional<Questions::Question> Browser::remove_question(std::int64_t id) {
    auto question = questions_.extract(id);
    if (question) callbacks_.on_change();
    return question;
}

}  // namespace browser
