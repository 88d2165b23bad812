#include "tools/agents/propose_schedule.h"

#include <algorithm>
#include <chrono>
#include <fmt/format.h>
#include <set>

#include "base/failure.h"
#include "base/local_time.h"
#include "base/text.h"
#include "base/time.h"
#include "tools/agents/request_log.h"

namespace agent_tools {

namespace {

std::string trimmed(const Json& arguments, const char* key, std::string_view fallback = {}) {
    const std::string_view given = base::trim(base::text(arguments, key));
    return std::string{given.empty() ? fallback : given};
}

std::string required_text(const Json& arguments, const char* key) {
    std::string given = trimmed(arguments, key);
    if (given.empty()) throw Failure{fmt::format("Give {}", key)};
    return given;
}

std::string read_name(const Json& arguments) {
    const std::string given = required_text(arguments, "name");
    std::string name;
    std::string_view rest = given;
    while (!rest.empty()) {
        const char32_t c = base::next_character(rest);
        if (!base::is_control(c)) base::append_character(name, c);
    }
    return std::string{base::first_characters(name, 120)};
}

std::string read_task(const Json& arguments) {
    std::string task = required_text(arguments, "task");
    if (task.size() > 8000) throw Failure{"The task needs at most 8000 characters"};
    return task;
}

bool is_unsigned_integer(const Json& value) {
    return value.is_number_integer() && value >= 0;
}

std::set<int> read_days(const Json& arguments) {
    const Json& given = base::member(arguments, "days");
    if (!given.is_array()) return {1, 2, 3, 4, 5, 6, 7};
    std::set<int> days;
    for (const Json& day : given) {
        if (!is_unsigned_integer(day) || day < 1 || day > 7) days.clear();
        if (!is_unsigned_integer(day) || day < 1 || day > 7) break;
        days.insert(day.get<int>());
    }
    if (days.empty()) throw Failure{"days are numbers 1 (Monday) to 7 (Sunday)"};
    return days;
}

std::string read_time(const Json& arguments, const char* key, std::string_view fallback) {
    std::string time = trimmed(arguments, key, fallback);
    if (time.empty()) throw Failure{fmt::format("Give {} like 07:00", key)};
    if (!base::parse_clock_time(time)) throw Failure{fmt::format("Use {} like 07:00", key)};
    return time;
}

// Parses a local time such as "2026-11-20 13:30". Single digits are accepted, too.
std::optional<std::int64_t> read_local_date_time(const std::string& text) {
    int year = 0;
    unsigned month = 0;
    unsigned day = 0;
    int hour = 0;
    int minute = 0;
    int read = 0;
    if (std::sscanf(text.c_str(), "%4d-%2u-%2u %2d:%2d%n", &year, &month, &day, &hour, &minute, &read) != 5 ||
        static_cast<std::size_t>(read) != text.size())
        return std::nullopt;
    const std::chrono::year_month_day date{std::chrono::year{year}, std::chrono::month{month},
                                           std::chrono::day{day}};
    if (!date.ok() || hour < 0 || hour > 23 || minute < 0 || minute > 59) return std::nullopt;
    const auto instants = base::TimeZone{}.instants(std::chrono::local_days{date} + std::chrono::hours{hour} +
                                                    std::chrono::minutes{minute});
    if (instants.empty() || instants.front() < 0) return std::nullopt;
    return instants.front();
}

std::optional<std::int64_t> read_end(const Json& arguments) {
    const Json& hours = base::member(arguments, "forHours");
    std::optional<std::int64_t> end;
    if (is_unsigned_integer(hours)) {
        if (hours < 1 || hours > 2160) throw Failure{"forHours is 1 to 2160 (90 days)"};
        end = base::now_seconds() + hours.get<std::int64_t>() * 3600;
    } else if (const std::string given = trimmed(arguments, "endsAt"); !given.empty()) {
        end = read_local_date_time(given);
        if (!end) throw Failure{"Use endsAt like 2026-11-20 13:30 (local time)"};
    }
    if (end && *end <= base::now_seconds()) throw Failure{"The end must be in the future"};
    return end;
}

void read_daily(Json& proposal, const Json& arguments) {
    constexpr std::size_t max_times = 11;
    proposal["time"] = read_time(arguments, "time", "");
    Json more = Json::array();
    for (const std::string& given : base::texts(arguments, "moreTimes")) {
        const std::string_view time = base::trim(given);
        if (more.size() < max_times && base::parse_clock_time(time)) more.push_back(time);
    }
    proposal["moreTimes"] = std::move(more);
}

void read_watch(Json& proposal, const Json& arguments) {
    constexpr std::int64_t intervals[] = {15, 30, 60, 120, 240, 480};
    const std::string time = read_time(arguments, "time", "08:00");
    const std::string until = read_time(arguments, "until", "20:00");
    if (until <= time) throw Failure{"until must be after time"};
    const Json& given = base::member(arguments, "everyMinutes");
    const std::int64_t minutes = is_unsigned_integer(given) ? given.get<std::int64_t>() : 60;
    if (std::ranges::count(intervals, minutes) == 0)
        throw Failure{"everyMinutes is 15, 30, 60, 120, 240 or 480"};
    Json urls = Json::array();
    for (const std::string& url : base::texts(arguments, "urls")) {
        const std::string_view address = base::first_characters(base::trim(url), 500);
        if (!address.empty()) urls.push_back(address);
    }
    if (urls.size() > 10) throw Failure{"Watch at most 10 pages"};
    proposal.update({{"time", time}, {"until", until}, {"everyMinutes", minutes}, {"urls", std::move(urls)}});
}

std::string describe_days(const std::set<int>& days) {
    constexpr const char* names[] = {"Mon", "Tue", "Wed", "Thu", "Fri", "Sat", "Sun"};
    if (days == std::set{1, 2, 3, 4, 5}) return "on weekdays (Mon to Fri)";
    if (days.size() == std::size(names)) return "every day";
    std::vector<std::string> chosen;
    for (const int day : days)
        chosen.emplace_back(names[day - 1]);
    return "on " + base::join(chosen, ", ");
}

std::string describe_end(const std::optional<std::int64_t>& end) {
    if (!end) return {};
    const std::int64_t shown = base::TimeZone{}.local(*end).time_since_epoch().count();
    return fmt::format("; it switches itself off at {} (local time)", base::utc_date_time(shown));
}

std::string describe(const Json& proposal, const std::set<int>& days) {
    if (base::text_equals(proposal, "kind", "watch")) {
        const std::vector<std::string> urls = base::texts(proposal, "urls");
        return fmt::format(
            "a check every {} minutes from {} to {}, {}; it {}", base::integer(proposal, "everyMinutes"),
            base::text(proposal, "time"), base::text(proposal, "until"), describe_days(days),
            urls.empty() ? "starts at every check"
                         : "starts only when one of these pages changed: " + base::join(urls, ", "));
    }
    std::vector<std::string> times = base::texts(proposal, "moreTimes");
    times.emplace(times.begin(), base::text(proposal, "time"));
    return fmt::format("a task at {}, {}", base::join(times, ", "), describe_days(days));
}

}  // namespace

bool may_propose_schedules(const std::filesystem::path& folder) {
    std::error_code ignored;
    return !std::filesystem::exists(folder / "scheduled", ignored);
}

std::string propose_schedule(const std::filesystem::path& folder, const Json& arguments) {
    if (!may_propose_schedules(folder)) {
        throw Failure{
            "This run is itself a scheduled check: do the check and answer; it cannot set up schedules"};
    }
    Json proposal{{"name", read_name(arguments)}, {"task", read_task(arguments)}};
    const std::string kind = trimmed(arguments, "kind", "daily");
    if (kind != "watch" && kind != "daily")
        throw Failure{"kind is watch (every N minutes between two times) or daily (at fixed times)"};
    const std::set<int> days = read_days(arguments);
    const std::optional<std::int64_t> end = read_end(arguments);
    proposal.update({{"kind", kind}, {"days", days}});
    if (end) proposal["endAt"] = *end;
    kind == "watch" ? read_watch(proposal, arguments) : read_daily(proposal, arguments);
    log_request(folder, {{"kind", "schedule"}, {"request", proposal}});
    return fmt::format(
        "Proposed: {}{}. Nothing is saved or started yet: when you finish this answer the user sees a card "
        "in "
        "this chat with Confirm, Edit and Cancel, and the check starts only after they confirm. Tell them in "
        "one or two sentences exactly this schedule (what, how often, which days) and that they confirm it "
        "on "
        "the card below your answer.",
        describe(proposal, days), describe_end(end));
}

}  // namespace agent_tools
