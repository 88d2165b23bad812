#include "browser/pane.h"

#include <algorithm>

#include "base/failure.h"
#include "base/text.h"
#include "browser/downloads.h"
#include "browser/programs.h"
#include "runs/work_settings.h"

namespace browser {

namespace {

constexpr int smallest = 50;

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
      folder_(join_checked_browser_name(profile.folder / "browser-pane", agent_)),
      scale_(scale) {}

int Pane::port() {
    const std::lock_guard held{mutex_};
    if (!gate_) gate_.emplace([this] { return open()->devtools(); });
    return gate_->port();
}

std::shared_ptr<Browser> Pane::find() const {
    const std::lock_guard held{mutex_};
    return browser_ && !browser_->has_ended() ? browser_ : nullptr;
}

std::shared_ptr<Browser> Pane::running() {
    const std::lock_guard opened{starting_};  // waits for a start in progress
    if (auto browser = find()) return browser;
    throw Failure{"The browser is not open"};
}

std::shared_ptr<Browser> Pane::open(const std::string& address) {
    const std::lock_guard alone{starting_};
    if (auto browser = find()) return browser;
    std::shared_ptr<Browser> ended;
    {
        const std::lock_guard held{mutex_};
        ended.swap(browser_);
    }
    ended.reset();  // two browsers must not share the profile
    auto browser = start();
    bool is_used = false;
    change_place([&](Place& place) {  // it may have changed since the start
        browser_ = browser;
        is_used = place.is_used;
    });
    // An agent that uses the browser opens its own page.
    if (!address.empty() && !is_used) browser->navigate(address);
    return browser;
}

std::shared_ptr<Browser> Pane::start() {
    const auto program = find_browser_executable();
    if (!program) throw Failure{"Cannot open the browser: Chromium is not installed"};
    const std::filesystem::path fetched = profile_.folder / "browser-pane" / "unfinished" / agent_;
    base::or_say("Cannot create the agent's browser profile", [&] {
        base::make_private_folder(folder_);
        base::make_private_folder(fetched);
    });
    Place place;
    {
        const std::lock_guard held{mutex_};
        place = place_;
    }
    try {
        return std::make_shared<Browser>(
            Browser::Start{.program = *program,
                           .profile = folder_,
                           .fetched = fetched,
                           .label = browser_view_label(agent_),
                           .scale = scale_,
                           .place = place},
            Browser::Hears{
                .change =
                    [this] {
                        profile_.events("quarn:browser-tabs", {{"agentId", agent_}});
                    },
                .picture =
                    [this](std::int64_t number) {
                        profile_.events("tavrel:browser-picture", {{"agentId", agent_}, {"number", number}});
                    },
                .page =
                    [this](const Json& told) {
                        profile_.events("tavrel:browser-page", {{"agentId", agent_}, {"told", told}});
                    },
                .download = [this](const auto& fetched, const auto& name) { keep(fetched, name); },
                .broken_download = [this] { tell_download(nullptr); }});
    } catch (const std::exception& failure) {
        throw Failure{"Cannot open the browser: " + std::string{failure.what()}};
    }
}

bool Pane::has_profile() const {
    std::error_code error;
    return std::filesystem::exists(folder_, error);
}

void Pane::close() {
    const std::lock_guard alone{starting_};
    std::shared_ptr<Browser> closed;
    {
        const std::lock_guard held{mutex_};
        closed.swap(browser_);
        place_.is_shown = false;
    }
    if (closed) closed->end();
}

void Pane::show(bool is_shown) {
    change_place([&](Place& place) { place.is_shown = is_shown; });
}

void Pane::resize(double width, double height) {
    change_place([&](Place& place) {
        place.width = std::max(static_cast<int>(width), smallest);
        place.height = std::max(static_cast<int>(height), smallest);
    });
}

void Pane::change_place(const std::function<void(Place&)>& change) {
    std::unique_lock held{mutex_};
    change(place_);
    const Place place = place_;
    const auto browser = browser_;
    held.unlock();
    if (browser) browser->stand(place);
}

std::shared_ptr<const void> Pane::use(std::shared_ptr<Pane> pane) {
    const auto count = [](Pane& used, int more) {
        used.change_place([&](Place& place) { place.is_used = (used.uses_ += more) > 0; });
    };
    count(*pane, 1);
    const Pane* const used = pane.get();
    return {used, [pane = std::move(pane), count](const Pane*) { count(*pane, -1); }};
}

void Pane::keep(const std::filesystem::path& fetched, const std::string& name) const {
    const auto keep_in = [&](const std::string& folder) {
        tell_download(keep_download(fetched, folder, name).string());
    };
    try {
        keep_in(runs::downloads_folder(*profile_.workspace.lock()));
    } catch (const std::exception&) {
        // The folder may be on a disk that isn't mounted.
        try {
            keep_in(runs::usual_downloads_folder());
        } catch (const std::exception&) {
            tell_download(nullptr);
        }
    }
}

void Pane::tell_download(const Json& path) const {
    profile_.events("quarn:browser-download",
                    {{"agentId", agent_}, {"path", path}, {"success", path.is_string()}});
}

}  // namespace browser
