// Commands for the browsers that agents share with the user.
#include <algorithm>
#include <cmath>

#include "app/commands/areas.h"
#include "app/services.h"
#include "base/failure.h"
#include "base/text.h"
#include "browser/browser_window.h"
#include "browser/urls.h"
#include "chat/open_files.h"
#include "folders/folder_checks.h"
#include "runs/work_settings.h"
#include "store/records.h"

namespace app {

namespace {

using store::Table;

std::string agent_of(const Json& payload) {
    return std::string{base::text(payload, "agentId")};
}

std::shared_ptr<browser::Browser> running_browser(Services& services, const Json& payload) {
    return services.browsers.pane_of(agent_of(payload))->require_browser();
}

// The pane

// Sets the display scale of the page. Requests for tabs send it too, so that it is known before the browser
// starts.
void apply_scale(browser::Browsers& browsers, const Json& payload) {
    const double scale = base::number(payload, "scale");
    if (scale >= 0.5 && scale <= 8) browsers.set_scale(scale);
}

void apply_bounds(browser::Pane& pane, const Json& payload) {
    const auto length = [&](const char* name) {
        const double value = base::number(payload, name);
        return std::isfinite(value) ? std::clamp(value, 0.0, 10'000.0) : 0;
    };
    pane.resize(length("w"), length("h"));
}

Json show(Services& services, const Json& payload) {
    const auto pane = services.browsers.pane_of(agent_of(payload));
    const std::string_view requested_url = base::text(payload, "url");
    const std::string url =
        requested_url.empty() ? browser::start_page() : browser::check_web_address(requested_url);
    services.browsers.hide_all_but(agent_of(payload));
    apply_scale(services.browsers, payload);
    apply_bounds(*pane, payload);
    const bool was_running = pane->find() != nullptr;
    const auto browser = pane->open(url);
    pane->show(true);
    if (was_running && !requested_url.empty()) browser->navigate(url);
    return {{"port", pane->port()}, {"url", browser->url()}};
}

Json hide(Services& services, const Json& payload) {
    const std::string agent = agent_of(payload);
    if (agent.empty()) {
        services.browsers.hide_all_but("");
    } else {
        services.browsers.pane_of(agent)->show(false);
    }
    return true;
}

Json bounds(Services& services, const Json& payload) {
    apply_bounds(*services.browsers.pane_of(agent_of(payload)), payload);
    return true;
}

// Runs an action of the browser's toolbar and returns the address of the page.
template <void (*act)(browser::Browser& browser, const Json& payload)>
Json toolbar_action(Services& services, const Json& payload) {
    const auto browser = running_browser(services, payload);
    act(*browser, payload);
    return {{"agentId", agent_of(payload)}, {"url", browser->url()}};
}

void no_action(browser::Browser&, const Json&) {}
void go_back(browser::Browser& browser, const Json&) {
    base::or_fail("Cannot go back", [&] { browser.navigate_history(-1); });
}
void go_forward(browser::Browser& browser, const Json&) {
    base::or_fail("Cannot go forward", [&] { browser.navigate_history(1); });
}
void reload(browser::Browser& browser, const Json&) {
    base::or_fail("Cannot reload", [&] { browser.reload(); });
}
void navigate(browser::Browser& browser, const Json& payload) {
    const std::string url = browser::check_web_address(browser::url_from_input(base::text(payload, "url")));
    base::or_fail("Cannot open the page", [&] { browser.navigate(url); });
}

// Returns the tabs and what is shown around them: whether the user can go back or forward, and an open
// dialog.
Json describe_tabs(Services& services, const Json& payload) {
    apply_scale(services.browsers, payload);
    const auto pane = services.browsers.pane_of(agent_of(payload));
    const auto browser = pane->find();
    if (!browser) return {{"tabs", Json::array()}, {"known", pane->has_profile()}};
    return {{"tabs", browser->list_tabs()},
            {"known", true},
            {"ways", browser->history_state()},
            {"question", browser->question()}};
}

Json new_tab(Services& services, const Json& payload) {
    const std::string_view requested_url = base::trim(base::text(payload, "url"));
    running_browser(services, payload)
        ->open_tab(requested_url.empty() ? browser::start_page() : browser::check_web_address(requested_url));
    return describe_tabs(services, payload);
}

Json select_tab(Services& services, const Json& payload) {
    running_browser(services, payload)->select_tab(base::text(payload, "tab"));
    return describe_tabs(services, payload);
}

Json close_tab(Services& services, const Json& payload) {
    running_browser(services, payload)->close_tab(base::text(payload, "tab"));
    return describe_tabs(services, payload);
}

Json close(Services& services, const Json& payload) {
    services.browsers.close(agent_of(payload));
    return true;
}

// Sends `events` to the page in their order. Returns the options if the user clicked on a selection list,
// otherwise null.
Json input(Services& services, const Json& payload) {
    return running_browser(services, payload)->input(base::array(payload, "events"));
}

Json choose(Services& services, const Json& payload) {
    running_browser(services, payload)->choose_option(static_cast<int>(base::integer(payload, "index", -1)));
    return true;
}

// Answers a dialog of the web page. The first answer counts: returns false if the dialog is already gone.
Json answer(Services& services, const Json& payload) {
    const auto browser = running_browser(services, payload);
    const auto question = browser->remove_question(base::integer(payload, "id"));
    if (!question) return false;
    Json reply = payload;
    if (base::text_equals(question->shown, "kind", "files") && base::flag(payload, "accept")) {
        const auto kind = base::flag(question->shown, "several") ? platform::FileDialog::open_files
                                                                 : platform::FileDialog::open_file;
        reply["files"] = Json::array();
        for (const std::filesystem::path& file : services.profile.desktop.choose({.kind = kind}))
            reply["files"].push_back(file.string());
        reply["accept"] = !reply["files"].empty();
    }
    browser::answer(*browser->devtools(), *question, reply);
    return true;
}

// Downloads

Json downloads(store::Connection& db) {
    const std::filesystem::path folder = runs::downloads_folder(db),
                                default_folder = runs::default_downloads_folder();
    return {{"path", folder.string()},
            {"default", default_folder.string()},
            {"custom", folder != default_folder}};
}

Json get_downloads(store::Connection& db, const Json&) {
    return downloads(db);
}

Json set_downloads(store::Connection& db, const Json& payload) {
    std::string_view path = base::trim(base::text(payload, "path"));
    path = path.substr(std::min(path.find_first_not_of('"'), path.size()));
    path = path.substr(0, path.find_last_not_of('"') + 1);
    if (path.empty()) {
        base::or_fail("Local database operation failed; data was not reset",
                      [&] { store::force_delete_record(db, Table::settings, "browser-downloads"); });
        return downloads(db);
    }
    const std::filesystem::path folder = folders::expand_tilde(path);
    if (!folder.is_absolute()) throw Failure{"Write the whole path of the folder, for example I:\\Downloads"};
    base::or_fail("Tavrel cannot create or open this folder", [&] {
        std::filesystem::create_directories(folder);
        if (!std::filesystem::is_directory(folder)) throw Failure{""};
    });
    store::save_record(
        db, Table::settings,
        {{"id", "browser-downloads"}, {"kind", "browser-downloads"}, {"path", folder.string()}});
    return downloads(db);
}

// Opens the download folder. Creates it if nothing has been downloaded yet.
Json open_downloads(Services& services, const Json&) {
    const std::string folder = runs::downloads_folder(*services.profile.workspace.lock());
    base::or_fail("Tavrel cannot create or open this folder",
                  [&] { std::filesystem::create_directories(folder); });
    chat::open_local(services.profile.desktop, folder, true);
    return true;
}

// The browser in a window of its own

Json status(Services& services, const Json& payload) {
    return browser::browser_window_status(services.profile.folder, agent_of(payload));
}

Json open(Services& services, const Json& payload) {
    return browser::open_browser_window(services.profile.folder, agent_of(payload),
                                        std::string{base::text(payload, "url")});
}

Json install(Services&, const Json&) {
    browser::install_chromium();
    return true;
}

}  // namespace

std::vector<Command> browser_commands() {
    return {
        {"browser_action", action_and_payload,
         Actions{"Unknown browser action", {{"status", status}, {"open", open}, {"install", install}}}},
        {"browser_downloads", action_and_payload,
         Actions{"Unknown action",
                 {{"get", get_downloads}, {"open", open_downloads}, {"set", set_downloads}}}},
        {"browser_pane", action_and_payload,
         Actions{"Unknown browser pane action",
                 {
                     {"answer", answer},
                     {"back", toolbar_action<go_back>},
                     {"bounds", bounds},
                     {"choose", choose},
                     {"close", close},
                     {"closeTab", close_tab},
                     {"forward", toolbar_action<go_forward>},
                     {"hide", hide},
                     {"input", input},
                     {"navigate", toolbar_action<navigate>},
                     {"newTab", new_tab},
                     {"reload", toolbar_action<reload>},
                     {"selectTab", select_tab},
                     {"show", show},
                     {"state", toolbar_action<no_action>},
                     {"tabs", describe_tabs},
                 }}},
    };
}

}  // namespace app
