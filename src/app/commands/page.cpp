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

constexpr const char* link_not_allowed = "This link is not allowed";

bool is_plain_url_part(std::string_view url_part) {
    constexpr std::string_view allowed_punctuation = "-._~/?=&%+:,;@!*'()#";
    const auto is_plain = [&](char c) {
        return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') ||
               allowed_punctuation.find(c) != std::string_view::npos;
    };
    return !url_part.empty() && std::all_of(url_part.begin(), url_part.end(), is_plain);
}

// Whether the query of a mailto link names a file, which some mail programs would attach.
bool attaches_a_file(std::string_view url_part) {
    const std::string fields = base::ascii_lower(url_part);
    const auto names_attachment = [](std::string_view field) {
        return field.starts_with("attach") || field.find('%') < field.find('=');
    };
    const std::vector<std::string_view> split = base::split(fields, '&');
    return std::any_of(split.begin(), split.end(), names_attachment);
}

// Whether the link leads to the vendor's website or support address. open_link() refuses all others.
bool is_vendor_link(std::string_view link) {
    const std::string mail = fmt::format("mailto:{}", support_email);
    if (link.starts_with(mail)) {
        const std::string_view rest = link.substr(mail.size());
        return rest.empty() ||
               (rest[0] == '?' && is_plain_url_part(rest.substr(1)) && !attaches_a_file(rest.substr(1)));
    }
    for (const char* const start : {"https://", "https://www."}) {
        const std::string host = fmt::format("{}{}", start, vendor_host);
        if (!link.starts_with(host)) continue;
        const std::string_view rest = link.substr(host.size());
        return rest.empty() || (rest[0] == '/' && is_plain_url_part(rest));
    }
    return false;
}

Json open_link(Session& session, const Arguments& arguments) {
    const std::string& link = arguments.text("url");
    if (!is_vendor_link(link)) throw Failure{link_not_allowed};
    if (!session.desktop.open(link)) throw Failure{"Cannot open the link"};
    return nullptr;
}

Json open_web_link(Session& session, const Arguments& arguments) {
    platform::open_url(session.desktop, arguments.text("url"));
    return nullptr;
}

store::LocalState& require_local_state(const char* command, Session& session) {
    if (store::LocalState* const state = session.local_state()) return *state;
    throw Failure{fmt::format("state not managed for field `store` on command `{}`", command)};
}

Json load_state(Session& session, const Arguments&) {
    return require_local_state("load_state", session).load();
}

Json save_entry(Session& session, const Arguments& arguments) {
    require_local_state("save_entry", session).save(arguments.text("key"), arguments.text("value"));
    return nullptr;
}

Json note_window_memory(Session& session, const Arguments& arguments) {
    const auto number = [&](const char* key) { return arguments.uint64(key); };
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
    return {{"kind", status.lock_problem}, {"folder", session.folder().string()}};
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
         {{"heapMb", Kind::uint64},
          {"limitMb", Kind::uint64},
          {"runs", Kind::uint64},
          {"runTextKb", Kind::uint64},
          {"elements", Kind::uint64}},
         note_window_memory,
         true},
    };
}

}  // namespace app
