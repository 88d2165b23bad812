#include "phone/views/day.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <fmt/format.h>
#include <unistd.h>

#include "accounts/limits.h"
#include "accounts/run_pictures.h"
#include "automation/due.h"
#include "base/members.h"
#include "base/text.h"
#include "base/time.h"
#include "knowledge/feeds/day_view.h"
#include "phone/views/approvals.h"
#include "planning/todos.h"
#include "promotion/publishing/posts.h"
#include "store/records.h"

namespace phone {

namespace {

using store::Connection;
using store::Record;
using store::Table;

std::string compact(const Json& record, const char* member, std::size_t limit) {
    return base::collapse_spaces(base::text(record, member), limit);
}

Json first_picture(const Json& post) {
    const std::vector<std::string> media = base::texts(post, "media");
    const auto picture = std::ranges::find_if(media, accounts::is_image_file_name);
    return picture == media.end() ? Json() : Json(image_link(*picture));
}

template <class Shown>
std::string name_in(const store::CachedList<Shown>& list, std::string_view id) {
    const auto found = std::ranges::find_if(list, [&](const auto& one) { return one->id == id; });
    return found == list.end() ? "" : std::string{base::text((*found)->card, "name")};
}

std::vector<std::string> times_of(const Json& schedule) {
    if (base::flag(schedule, "watch")) return {std::string{base::text(schedule, "time")}};
    std::vector<std::string> times;
    for (const int minute : automation::times_of_day(schedule))
        times.push_back(fmt::format("{:02}:{:02}", minute / 60, minute % 60));
    return times;
}

}  // namespace

Json draft_posts(const Json& drafts) {
    Json list = Json::array();
    for (const Json& post : drafts) {
        Json shown = base::members(post, {"id", "agentId", "channel", "at", "similar"});
        shown["image"] = first_picture(post);
        shown["text"] = compact(post, "text", 1200);
        shown["error"] = base::member(post, "error");  // it may have been published despite the error
        shown["approval"] = post_to_approve(post);
        list.push_back(std::move(shown));
    }
    return list;
}

Json planned_posts(Connection& db) {
    Json overview = publishing::posts_overview(db);
    for (const char* const part : {"scheduled", "done"}) {
        for (Json& post : overview[part]) {
            post["image"] = first_picture(post);
            post.erase("media");
        }
    }
    return overview;
}

Json account_limits(Connection& db) {
    Json list = Json::array();
    for (const Record& account : store::load_records(db, Table::accounts)) {
        if (!base::text_equals(*account, "status", "connected")) continue;
        const accounts::Limits limits = accounts::read_limits(db, *account);
        if (limits.windows.empty()) continue;
        Json entry{{"limits", limits.windows}, {"plan", limits.plan}};
        entry.update(base::members(*account, {"id", "method"}));
        entry["name"] = base::member(*account, "alias");
        list.push_back(std::move(entry));
    }
    return list;
}

Json todo_list(Connection& db, const store::CachedList<ShownAgent>& agents,
               const store::CachedList<ShownProject>& projects) {
    constexpr std::size_t limit = 300;
    constexpr std::int64_t two_days = 172'800;
    const std::int64_t since = std::max<std::int64_t>(base::now_seconds() - two_days, 0);
    Json list = Json::array();
    for (const Json& todo : planning::load_todos(db)) {
        if (list.size() == limit) break;
        if (base::text_equals(todo, "status", "done") && base::integer(todo, "doneAt", -1) < since) continue;
        const std::string_view owner = base::text(todo, "owner");
        Json shown = base::members(todo, {"id", "title", "due", "status"});
        shown.update({{"note", compact(todo, "note", 400)},
                      {"result", compact(todo, "result", 400)},
                      {"owner", owner == "user" ? "user" : name_in(agents, owner)},
                      {"ownerId", base::member(todo, "owner")},
                      {"project", name_in(projects, base::text(todo, "projectId"))}});
        list.push_back(std::move(shown));
    }
    return list;
}

Json todays_schedules(Connection& db) {
    const automation::Moment now = automation::moment_at(base::now_seconds());
    std::vector<std::pair<std::vector<std::string>, Json>> found;
    for (const Record& schedule : store::find_records(db, Table::settings, {.kind = "schedule"})) {
        if (!automation::includes_weekday(base::member(*schedule, "days"), now.weekday)) continue;
        Json shown = base::members(*schedule, {"agentId", "everyMinutes", "id", "name", "until"});
        std::vector<std::string> times = times_of(*schedule);
        shown.update({{"paused", !base::flag(*schedule, "enabled")},
                      {"times", times},
                      {"watch", base::flag(*schedule, "watch")}});
        times.resize(std::min<std::size_t>(times.size(), 1));
        found.emplace_back(std::move(times), std::move(shown));
    }
    std::ranges::stable_sort(found, {}, [](const auto& one) { return one.first; });
    Json schedules = Json::array();
    for (auto& [first_time, schedule] : found)
        schedules.push_back(std::move(schedule));
    return {{"date", now.date}, {"schedules", std::move(schedules)}};
}

std::string user_name(Connection& db) {
    const Record profile = store::load_record(db, Table::settings, "profile");
    const std::string_view name = profile ? base::text(*profile, "name") : std::string_view{};
    if (!base::trim(name).empty()) return std::string{name};
    const Json known = feeds::user_name();
    return known.is_string() ? known.get<std::string>() : "";
}

std::string computer_name() {
    const char* name = std::getenv("COMPUTERNAME");
    if (!name) name = std::getenv("HOSTNAME");
    std::array<char, 256> host_name{};  // shells don't export HOSTNAME
    if (!name && ::gethostname(host_name.data(), host_name.size() - 1) == 0) name = host_name.data();
    return name && !base::trim(std::string_view{name}).empty() ? name : "Počítač";
}

}  // namespace phone
