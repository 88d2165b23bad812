// Commands that the page needs for itself: links, its local state, and the status of the app.
#include <algorithm>
#include <fmt/core.h>
#include <tavrel_version.h>

#include "app/about.h"
#include "app/commands/areas.h"
#include "app/session.h"
#include "app/window/log.h"
#include "base/failure.h"
#include "base/text.h"
#include "platform/graphics.h"

namespace app {

namespace {

constexpr const char* refused_link = "This link is not allowed";

bool is_plain_tail(std::string_view tail) {
    constexpr std::string_view signs = "-._~/?=&%+:,;@!*'()#";
    const auto fits = [&](char c) {
        return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') ||
               signs.find(c) != std::string_view::npos;
    };
    return !tail.empty() && std::all_of(tail.begin(), tail.end(), fits);
}

// Whether the query of a mailto link names a file, which some mail programs would attach.
bool attaches_a_file(std::string_view tail) {
    const std::string fields = base::ascii_lower(tail);
    const auto names_attachment = [](std::string_view field) {
        return field.starts_with("attach") || field.find('%') < field.find('=');
    };
    const std::vector<std::string_view> split = base::split(fields, '&');
    return std::any_of(split.begin(), split.end(), names_attachment);
}

// Whether the link leads to the vendor's website or support address. open_link() refuses all others.
bool is_own_link(std::string_view link) {
    const std::string mail = fmt::format("mailto:{}", support_address);
    if (link.starts_with(mail)) {
        const std::string_view rest = link.substr(mail.size());
        return rest.empty() ||
               (rest[0] == '?' && is_plain_tail(rest.substr(1)) && !attaches_a_file(rest.substr(1)));
    }
    for (const char* const start : {"https://", "https://www."}) {
        const std::string host = fmt::format("{}{}", start, web_host);
        if (!link.starts_with(host)) continue;
        const std::string_view rest = link.substr(host.size());
        return rest.empty() || (rest[0] == '/' && is_plain_tail(rest));
    }
    return false;
}

Json open_link(Session& session, const Arguments& arguments) {
    const std::string& link = arguments.text("url");
    if (!is_own_link(link)) throw Failure{refused_link};
    if (!session.desktop.open(link)) throw Failure{"Cannot open the link"};
    return nullptr;
}

Json open_web_link(Session& session, const Arguments& arguments) {
    platform::open_web_address(session.desktop, arguments.text("url"));
    return nullptr;
}

store::LocalState& state_for(const char* command, Session& session) {
    if (store::LocalState* const state = session.state()) return *state;
    throw Failure{fmt::format("state not managed for field `store` on command `{}`", command)};
}

Json load_state(Session& session, const Arguments&) {
    return state_for("load_state", session).load();
}

Json save_entry(Session& session, const Arguments& arguments) {
    state_for("save_entry", session).save(arguments.text("key"), arguments.text("value"));
    return nullptr;
}

Json note_window_memory(Session& session, const Arguments& arguments) {
    const auto number = [&](const char* key) { return arguments.whole_number(key); };
    window::add_log_line(
        session.folder() / "window.log",
        fmt::format("memory {} MB of {} MB, {} runs ({} KB of run text), {} page elements", number("heapMb"),
                    number("limitMb"), number("runs"), number("runTextKb"), number("elements")));
    return nullptr;
}

Json startup_database_status(Session& session, const Arguments&) {
    const StartupStatus status = session.status();
    const auto or_null = [](const std::optional<std::string>& text) { return text ? Json(*text) : Json(); };
    return {{"error", or_null(status.error)},
            {"recoverable", status.recoverable},
            {"locked", status.locked},
            {"redirected", or_null(status.redirected)}};
}

// Returns why the workspace lock could not be taken, null if it was.
Json startup_obstacle(Session& session, const Arguments&) {
    const StartupStatus status = session.status();
    if (!status.locked) return nullptr;
    return {{"kind", status.obstacle}, {"folder", session.folder().string()}};
}

Json app_version(Session&, const Arguments&) {
    return platform::version;
}

Json has_graphics_card(Session&, const Arguments&) {
    return platform::has_graphics_card();
}

Json notification_target(Session& session, const Arguments&) {
    return session.desktop.take_notification_target();
}

}  // namespace

std::vector<Command> page_commands() {
    return {
        {"app_version", {}, app_version, true},
        {"has_graphics_card", {}, has_graphics_card, true},
        {"startup_database_status", {}, startup_database_status},
        {"startup_obstacle", {}, startup_obstacle},
        {"load_state", {}, load_state, true},
        {"save_entry", {{"key", Kind::text}, {"value", Kind::text}}, save_entry, true},
        // Not quick, since the desktop may take long to open something.
        {"open_link", {{"url", Kind::text}}, open_link},
        {"open_web_link", {{"url", Kind::text}}, open_web_link},
        {"notification_target", {}, notification_target, true},
        {"note_window_memory",
         {{"heapMb", Kind::whole_number},
          {"limitMb", Kind::whole_number},
          {"runs", Kind::whole_number},
          {"runTextKb", Kind::whole_number},
          {"elements", Kind::whole_number}},
         note_window_memory,
         true},
    };
}

}  // namespace app
