#include "browser/browsers.h"

#include <future>

#include "base/text.h"

namespace browser {

Browsers::~Browsers() {
    std::vector<std::future<void>> closing;
    for (const auto& [agent, pane] : all())
        closing.push_back(std::async(std::launch::async, [pane = pane] { pane->close(); }));
}

std::vector<std::pair<std::string, std::shared_ptr<Pane>>> Browsers::all() const {
    const std::lock_guard lock{mutex_};
    return {panes_.begin(), panes_.end()};
}

std::shared_ptr<Pane> Browsers::pane_of(const std::string& agent) {
    const std::lock_guard lock{mutex_};
    const auto known = panes_.find(agent);
    if (known != panes_.end()) return known->second;
    return panes_.emplace(agent, std::make_shared<Pane>(profile_, agent, scale_)).first->second;
}

void Browsers::hide_all_but(std::string_view agent) {
    for (const auto& [id, pane] : all())
        if (id != agent) pane->show(false);
}

std::shared_ptr<Pane> Browsers::find(std::string_view agent) const {
    const std::lock_guard lock{mutex_};
    const auto pane = panes_.find(agent);
    return pane == panes_.end() ? nullptr : pane->second;
}

void Browsers::close(std::string_view agent) {
    if (const auto pane = find(agent)) pane->close();
}

std::string Browsers::picture(std::string_view path) const {
    path.remove_prefix(picture_url_prefix.size());
    const auto pane = find(path.substr(0, path.find('/')));
    const auto browser = pane ? pane->find() : nullptr;
    return browser ? browser->picture() : std::string{};
}

}  // namespace browser
