#include "browser/pane.h"

#include <algorithm>

#include "base/failure.h"
#include "base/text.h"
#include "browser/downloads.h"
#include "browser/programs.h"
#include "runs/work_settings.h"

namespace browser {

namespace {

constexpr int min_size = 50;

// Returns the label of an agent's first tab.
std::string browser_view_label(std::string_view agent) {
    std::string label = "agent-browser-";
    while (!agent.empty()) {
        const char32_t c = base::next_character(agent);
        const bool is_plain = c < 128 && (std::isalnum(static_cast<int>(c)) || c == '-');
        label += is_plain ? static_cast<char>(c) : '_';
    }
    return label;
}

}  // namespace

Pane::Pane(store::Profile& profile, std::string agent, const std::atomic<double>& scale)
    : profile_(profile),
      agent_(std::move(agent)),
      folder_(browser_profile_folder(profile.folder / "browser-pane", agent_)),
      scale_(scale) {}

int Pane::port() {
    const std::lock_guard lock{mutex_};
    if (!devtools_server_) devtools_server_.emplace([this] { return open()->devtools(); });
    return devtools_server_->port();
}

std::shared_ptr<Browser> Pane::find() const {
    const std::lock_guard lock{mutex_};
    return browser_ && !browser_->has_ended() ? browser_ : nullptr;
}

std::shared_ptr<Browser> Pane::require_browser() {
    const std::lock_guard start_lock{start_mutex_};  // waits for a start in progress
    if (auto browser = find()) return browser;
    throw Failure{"The browser is not open"};
}

std::shared_ptr<Browser> Pane::open(const std::string& url) {
    const std::lock_guard start_lock{start_mutex_};
    if (auto browser = find()) return browser;
    std::shared_ptr<Browser> ended;
    {
        const std::lock_guard lock{mutex_};
        ended.swap(browser_);
    }
    ended.reset();  // two browsers must not share the profile
    auto browser = start();
    bool is_used = false;
    update_view([&](ViewState& view) {  // it may have changed since the start
        browser_ = browser;
        is_used = view.is_used;
    });
    // An agent that uses the browser opens its own page.
    if (!url.empty() && !is_used) browser->navigate(url);
    return browser;
}

std::shared_ptr<Browser> Pane::start() {
    const auto program = find_browser_executable();
    if (!program) throw Failure{"Cannot open the browser: Chromium is not installed"};
    const std::filesystem::path incomplete = profile_.folder / "browser-pane" / "unfinished" / agent_;
    base::or_fail("Cannot create the agent's browser profile", [&] {
        base::make_private_folder(folder_);
        base::make_private_folder(incomplete);
    });
    ViewState view;
    {
        const std::lock_guard lock{mutex_};
        view = view_;
    }
    try {
        return std::make_shared<Browser>(
            Browser::LaunchOptions{.program = *program,
                                   .profile = folder_,
                                   .incomplete_downloads = incomplete,
                                   .label = browser_view_label(agent_),
                                   .scale = scale_,
                                   .view = view},
            Browser::Callbacks{
                .on_change =
                    [this] {
                        profile_.events("quarn:browser-tabs", {{"agentId", agent_}});
                    },
                .on_picture =
                    [this](std::int64_t number) {
                        profile_.events("tavrel:browser-picture", {{"agentId", agent_}, {"number", number}});
                    },
                .on_page_message =
                    [this](const Json& message) {
                        profile_.events("tavrel:browser-page", {{"agentId", agent_}, {"told", message}});
                    },
                .on_download = [this](const auto& downloaded,
                                      const auto& name) { handle_download(downloaded, name); },
                .on_failed_download = [this] { report_download(nullptr); }});
    } catch (const std::exception& failure) {
        throw Failure{"Cannot open the browser: " + std::string{failure.what()}};
    }
}

bool Pane::has_profile() const {
    std::error_code error;
    return std::filesystem::exists(folder_, error);
}

void Pane::close() {
    const std::lock_guard start_lock{start_mutex_};
    std::shared_ptr<Browser> closed;
    {
        const std::lock_guard lock{mutex_};
        closed.swap(browser_);
        view_.is_shown = false;
    }
    if (closed) closed->end();
}

void Pane::show(bool is_shown) {
    update_view([&](ViewState& view) { view.is_shown = is_shown; });
}

void Pane::resize(double width, double height) {
    update_view([&](ViewState& view) {
        view.width = std::max(static_cast<int>(width), min_size);
        view.height = std::max(static_cast<int>(height), min_size);
    });
}

void Pane::update_view(const std::function<void(ViewState&)>& change) {
    std::unique_lock lock{mutex_};
    change(view_);
    const ViewState view = view_;
    const auto browser = browser_;
    lock.unlock();
    if (browser) browser->set_view(view);
}

std::shared_ptr<const void> Pane::mark_in_use(std::shared_ptr<Pane> pane) {
    const auto count = [](Pane& used, int more) {
        used.update_view([&](ViewState& view) { view.is_used = (used.use_count_ += more) > 0; });
    };
    count(*pane, 1);
    const Pane* const used = pane.get();
    return {used, [pane = std::move(pane), count](const Pane*) { count(*pane, -1); }};
}

void Pane::handle_download(const std::filesystem::path& downloaded, const std::string& name) const {
    const auto save_in = [&](const std::string& folder) {
        report_download(save_download(downloaded, folder, name).string());
    };
    try {
        save_in(runs::downloads_folder(*profile_.workspace.lock()));
    } catch (const std::exception&) {
        // The folder may be on a disk that isn't mounted.
        try {
            save_in(runs::default_downloads_folder());
        } catch (const std::exception&) {
            report_download(nullptr);
        }
    }
}

void Pane::report_download(const Json& path) const {
    profile_.events("quarn:browser-download",
                    {{"agentId", agent_}, {"path", path}, {"success", path.is_string()}});
}

}  // namespace browser
