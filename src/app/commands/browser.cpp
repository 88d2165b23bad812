// Commands for the browsers that agents share with the user.
#include <algorithm>
#include <cmath>

#include "app/commands/areas.h"
#include "app/services.h"
#include "base/failure.h"
#include "base/text.h"
#include "browser/addresses.h"
#include "browser/own_browser.h"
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

std::shared_ptr<browser::Browser> running(Services& services, const Json& payload) {
    return services.browsers.of(agent_of(payload))->running();
}

// The pane

// Sets the display scale of the page. Requests for tabs send it too, so that it is known before the browser
// starts.
void take_scale(browser::Browsers& browsers, const Json& payload) {
    const double scale = base::number(payload, "scale");
    if (scale >= 0.5 && scale <= 8) browsers.set_scale(scale);
}

void take_bounds(browser::Pane& pane, const Json& payload) {
    const auto length = [&](const char* name) {
        const double value = base::number(payload, name);
        return std::isfinite(value) ? std::clamp(value, 0.0, 10'000.0) : 0;
    };
    pane.resize(length("w"), length("h"));
}

Json show(Services& services, const Json& payload) {
    const auto pane = services.browsers.of(agent_of(payload));
    const std::string_view wanted = base::text(payload, "url");
    const std::string address = wanted.empty() ? browser::start_page() : browser::check_web_address(wanted);
    services.browsers.hide_all_but(agent_of(payload));
    take_scale(services.browsers, payload);
    take_bounds(*pane, payload);
    const bool ran = pane->find() != nullptr;
    const auto browser = pane->open(address);
    pane->show(true);
    if (ran && !wanted.empty()) browser->navigate(address);
    return {{"port", pane->port()}, {"url", browser->address()}};
}

Json hide(Services& services, const Json& payload) {
    const std::string agent = agent_of(payload);
    if (agent.empty()) {
        services.browsers.hide_all_but("");
    } else {
        services.browsers.of(agent)->show(false);
    }
    return true;
}

Json bounds(Services& services, const Json& payload) {
    take_bounds(*services.browsers.of(agent_of(payload)), payload);
    return true;
}

// Runs an action of the browser's toolbar and returns the address of the page.
template <void (*act)(browser::Browser& browser, const Json& payload)>
Json steer(Services& services, const Json& payload) {
    const auto browser = running(services, payload);
    act(*browser, payload);
    return {{"agentId", agent_of(payload)}, {"url", browser->address()}};
}

void look(browser::Browser&, const Json&) {}
void go_back(browser::Browser& browser, const Json&) {
    base::or_say("Cannot go back", [&] { browser.go(-1); });
}
void go_forward(browser::Browser& browser, const Json&) {
    base::or_say("Cannot go forward", [&] { browser.go(1); });
}
void reload(browser::Browser& browser, const Json&) {
    base::or_say("Cannot reload", [&] { browser.reload(); });
}
void navigate(browser::Browser& browser, const Json& payload) {
    const std::string address = browser::check_web_address(browser::address_of(base::text(payload, "url")));
    base::or_say("Cannot open the page", [&] { browser.navigate(address); });
}

// Returns the tabs and what is shown around them: whether the user can go back or forward, and an open
// dialog.
Json tell_tabs(Services& services, const Json& payload) {
    take_scale(services.browsers, payload);
    const auto pane = services.browsers.of(agent_of(payload));
    const auto browser = pane->find();
    if (!browser) return {{"tabs", Json::array()}, {"known", pane->has_profile()}};
    return {{"tabs", browser->list_tabs()},
            {"known", true},
            {"ways", browser->ways()},
            {"question", browser->question()}};
}

Json new_tab(Services& services, const Json& payload) {
    const std::string_view wanted = base::trim(base::text(payload, "url"));
    running(services, payload)
        ->open_tab(wanted.empty() ? browser::start_page() : browser::check_web_address(wanted));
    return tell_tabs(services, payload);
}

Json select_tab(Services& services, const Json& payload) {
    running(services, payload)->select_tab(base::text(payload, "tab"));
    return tell_tabs(services, payload);
}

Json close_tab(Services& services, const Json& payload) {
    running(services, payload)->close_tab(base::text(payload, "tab"));
    return tell_tabs(services, payload);
}

Json close(Services& services, const Json& payload) {
    services.browsers.close(agent_of(payload));
    return true;
}

// Sends `events` to the page in their order. Returns the options if the user clicked on a selection list,
// otherwise null.
Json input(Services& services, const Json& payload) {
    return running(services, payload)->input(base::array(payload, "events"));
}

Json choose(Services& services, const Json& payload) {
    running(services, payload)->choose(static_cast<int>(base::integer(payload, "index", -1)));
    return true;
}

// Answers a dialog of the web page. The first answer counts: returns false if the dialog is already gone.
Json answer(Services& services, const Json& payload) {
    const auto browser = running(services, payload);
    const auto question = browser->take_question(base::integer(payload, "id"));
    if (!question) return false;
    Json given = payload;
    if (base::is_text(question->shown, "kind", "files") && base::flag(payload, "accept")) {
        const auto kind = base::flag(question->shown, "several") ? platform::FileDialog::open_files
                                                                 : platform::FileDialog::open_file;
        given["files"] = Json::array();
        for (const std::filesystem::path& file : services.profile.desktop.choose({.kind = kind}))
            given["files"].push_back(file.string());
        given["accept"] = !given["files"].empty();
    }
    browser::answer(*browser->devtools(), *question, given);
    return true;
}

// Downloads

Json downloads(store::Connection& db) {
    const std::filesystem::path folder = runs::downloads_folder(db), usual = runs::usual_downloads_folder();
    return {{"path", folder.string()}, {"default", usual.string()}, {"custom", folder != usual}};
}

Json get_downloads(store::Connection& db, const Json&) {
    return downloads(db);
}

Json set_downloads(store::Connection& db, const Json& payload) {
    std::string_view path = base::trim(base::text(payload, "path"));
    path = path.substr(std::min(path.find_first_not_of('"'), path.size()));
    path = path.substr(0, path.find_last_not_of('"') + 1);
    if (path.empty()) {
        base::or_say("Local database operation failed; data was not reset",
                     [&] { store::delete_for_person(db, Table::settings, "browser-downloads"); });
        return downloads(db);
    }
    const std::filesystem::path folder = folders::whole_path(path);
    if (!folder.is_absolute()) throw Failure{"Write the whole path of the folder, for example I:\\Downloads"};
    base::or_say("Tavrel cannot create or open this folder", [&] {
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
    base::or_say("Tavrel cannot create or open this folder",
                 [&] { std::filesystem::create_directories(folder); });
    chat::open_local(services.profile.desktop, folder, true);
    return true;
}

// The browser in a window of its own

Json status(Services& services, const Json& payload) {
    return browser::own_browser_status(services.profile.folder, agent_of(payload));
}

Json open(Services& services, const Json& payload) {
    return browser::open_own_browser(services.profile.folder, agent_of(payload),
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
                     {"back", steer<go_back>},
                     {"bounds", bounds},
                     {"choose", choose},
                     {"close", close},
                     {"closeTab", close_tab},
                     {"forward", steer<go_forward>},
                     {"hide", hide},
                     {"input", input},
                     {"navigate", steer<navigate>},
                     {"newTab", new_tab},
                     {"reload", steer<reload>},
                     {"selectTab", select_tab},
                     {"show", show},
                     {"state", steer<look>},
                     {"tabs", tell_tabs},
                 }}},
    };
}

}  // namespace app
