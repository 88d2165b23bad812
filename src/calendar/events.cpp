#include "calendar/events.h"

#include <fmt/chrono.h>
#include <set>
#include <tuple>

#include "base/local_time.h"
#include "base/text.h"
#include "base/time.h"
#include "calendar/duration.h"
#include "calendar_texts.h"

namespace calendar {

namespace {

using std::string_view;
using Text = std::optional<string_view>;

// The properties of an event that are used. The first line of each counts; only excluded days can have
// several.
struct Event {
    Text start, end, duration, summary, location, rule, status, uid, recurrence, zone;
    std::vector<string_view> excluded;
    bool is_in_subcomponent = false;  // inside a component such as a reminder, which has its own duration

    bool is_recurring() const { return rule && !recurrence; }
};

void set_if_missing(Text& member, string_view value) {
    if (!member) member = value;
}

string_view trim_quotes(string_view text) {
    while (text.starts_with('"'))
        text.remove_prefix(1);
    while (text.ends_with('"'))
        text.remove_suffix(1);
    return text;
}

Text find_zone(string_view parameters) {
    for (const string_view parameter : base::split(parameters, ';'))
        if (parameter.starts_with("TZID=")) return trim_quotes(parameter.substr(5));
    return std::nullopt;
}

// Returns the position of the colon before the value. Exchange also has colons in quotes:
// TZID="tzone://Microsoft/Utc".
std::size_t find_colon(string_view line) {
    bool is_quoted = false;
    for (std::size_t i = 0; i < line.size(); ++i) {
        if (line[i] == '"') is_quoted = !is_quoted;
        if (line[i] == ':' && !is_quoted) return i;
    }
    return string_view::npos;
}

void parse_line(Event& event, string_view line) {
    const std::size_t colon = find_colon(line);
    if (colon == string_view::npos) return;
    const string_view value = line.substr(colon + 1);
    const string_view property = line.substr(0, colon);
    const string_view name = property.substr(0, property.find(';'));
    if (name == "DTSTART" && !event.start) {
        event.start = value;
        event.zone = find_zone(property.substr(name.size()));
    } else if (name == "DTEND") {
        set_if_missing(event.end, value);
    } else if (name == "DURATION") {
        if (!event.is_in_subcomponent) set_if_missing(event.duration, value);
    } else if (name == "BEGIN" || name == "END") {
        event.is_in_subcomponent = name == "BEGIN";
    } else if (name == "SUMMARY") {
        set_if_missing(event.summary, value);
    } else if (name == "LOCATION") {
        set_if_missing(event.location, value);
    } else if (name == "RRULE") {
        set_if_missing(event.rule, value);
    } else if (name == "STATUS") {
        set_if_missing(event.status, value);
    } else if (name == "UID") {
        set_if_missing(event.uid, value);
    } else if (name == "RECURRENCE-ID") {
        set_if_missing(event.recurrence, value);
    } else if (name == "EXDATE") {
        event.excluded.push_back(value);
    }
}

// Passes on one event at a time, so that a long calendar is never in memory twice.
template <class Use>
void for_each_event(string_view text, const Use& use) {
    std::optional<Event> event;
    while (!text.empty()) {
        const std::size_t end = text.find('\n');
        const string_view line = base::trim_end(text.substr(0, end));
        text.remove_prefix(end == string_view::npos ? text.size() : end + 1);
        if (line == "BEGIN:VEVENT") {
            event.emplace();
        } else if (event && line == "END:VEVENT") {
            use(std::move(*event));
            event.reset();
        } else if (event) {
            parse_line(*event, line);
        }
    }
}

bool is_time(string_view text) {
    constexpr int limit[] = {23, 59, 60};
    if (text.size() != 7 || text[0] != 'T') return false;
    for (std::size_t i = 0; i < 3; ++i) {
        const char tens = text[1 + 2 * i];
        const char ones = text[2 + 2 * i];
        if (tens < '0' || tens > '9' || ones < '0' || ones > '9') return false;
        if ((tens - '0') * 10 + (ones - '0') > limit[i]) return false;
    }
    return true;
}

bool is_ical_date_value(string_view text) {
    if (!parse_day(text)) return false;
    string_view rest = text.substr(8);
    if (rest.empty()) return true;
    if (rest.ends_with('Z')) rest.remove_suffix(1);
    return is_time(rest);
}

// Returns a text such as "2025-03-01 09:30 UTC".
std::string format_ical_time_for_display(string_view text) {
    if (!is_ical_date_value(text)) return std::string{text};
    std::string shown{text.substr(0, 4)};
    shown.append("-").append(text.substr(4, 2)).append("-").append(text.substr(6, 2));
    if (text.size() > 8) shown.append(" ").append(text.substr(9, 2)).append(":").append(text.substr(11, 2));
    if (text.ends_with('Z')) shown += " UTC";
    return shown;
}

std::string unescape_ical_text(string_view text) {
    constexpr std::pair<string_view, string_view> escapes[] = {
        {"\\n", " "}, {"\\N", " "}, {"\\,", ","}, {"\\;", ";"}, {"\\\\", "\\"}};
    std::string plain{text};
    for (const auto& [escape, meaning] : escapes)
        plain = base::replace_all(std::move(plain), escape, meaning);
    return plain;
}

// An event on one of its days.
struct Occurrence {
    Day day;
    string_view time;  // the part after the date: "T093000Z"
    std::shared_ptr<const Event> event;

    auto operator<=>(const Occurrence& other) const {
        return std::tie(day, time) <=> std::tie(other.day, other.time);
    }
};

// Returns the time as written in the calendar, whatever its time zone.
std::chrono::local_seconds written_time(Day day, string_view time) {
    const auto two = [&](std::size_t at) {
        return time.empty() ? 0 : (time[at] - '0') * 10 + (time[at + 1] - '0');
    };
    return std::chrono::local_days{day.time_since_epoch()} + std::chrono::hours{two(1)} +
           std::chrono::minutes{two(3)} + std::chrono::seconds{two(5)};
}

// Returns the event's time zone. Exchange has its own names, and other programs write a prefix:
// "/mozilla.org/Europe/Prague".
std::optional<base::TimeZone> zone_of(const Event& event) {
    static const auto names =
        Json::parse(texts::zones).get<std::map<std::string, std::string, std::less<>>>();
    if (!event.zone) return std::nullopt;
    const auto known = names.find(*event.zone);
    string_view name = known == names.end() ? *event.zone : known->second;
    while (true) {
        if (const auto zone = base::TimeZone::named(name)) return zone;
        const std::size_t slash = name.find('/');
        if (slash == name.npos) return std::nullopt;
        name.remove_prefix(slash + 1);
    }
}

// Returns the day of a time in the event's time zone. Many programs write the end of a series and its
// excluded days in UTC, where it may be another day.
std::optional<Day> day_of(const Event& event, string_view moment) {
    const auto day = parse_day(moment);
    const bool is_elsewhere =
        moment.ends_with('Z') && event.zone && !event.start->ends_with('Z') && is_ical_date_value(moment);
    const auto zone = is_elsewhere ? zone_of(event) : std::nullopt;
    if (!day || !zone) return day;
    const auto local_time = zone->local(written_time(*day, moment.substr(8)).time_since_epoch().count());
    return Day{std::chrono::floor<std::chrono::days>(local_time).time_since_epoch()};
}

std::string format_day(Day day) {
    const std::chrono::year_month_day date{day};
    const int digits =
        static_cast<int>(date.year()) * 10'000 +
        static_cast<int>(static_cast<unsigned>(date.month()) * 100 + static_cast<unsigned>(date.day()));
    std::string text = std::to_string(digits);
    return text.insert(0, 8 - text.size(), '0');
}

// Returns the end in the time zone where the event begins.
std::chrono::local_seconds add(const Duration& duration, const Occurrence& occurrence) {
    const auto begin = written_time(occurrence.day, occurrence.time) + duration.days;
    const auto plain = begin + duration.time;
    if (duration.time.count() == 0 || occurrence.time.empty() || occurrence.time.ends_with('Z')) return plain;
    const auto zone = occurrence.event->zone ? zone_of(*occurrence.event) : base::TimeZone{};
    const auto instants = zone ? zone->instants(begin) : std::vector<std::int64_t>{};
    return instants.empty() ? plain : zone->local(instants.front() + duration.time.count());
}

struct End {
    Day day;
    std::string time;
};

std::optional<End> end_of(const Occurrence& occurrence) {
    const Event& event = *occurrence.event;
    if (event.end) {
        if (!is_ical_date_value(*event.end)) return std::nullopt;
        const auto length = *parse_day(*event.end) - *parse_day(*event.start);
        return End{occurrence.day + length, std::string{event.end->substr(8)}};
    }
    const auto duration = event.duration ? Duration::parse(*event.duration) : std::nullopt;
    if (!duration) return std::nullopt;
    const auto end = add(*duration, occurrence);
    const auto day = std::chrono::floor<std::chrono::days>(end);
    std::string time;
    if (!occurrence.time.empty())
        time = fmt::format("T{:%H%M%S}{}", end - day, occurrence.time.ends_with('Z') ? "Z" : "");
    return End{Day{day.time_since_epoch()}, std::move(time)};
}

Json text_or_null(const Text& value) {
    return value ? Json(unescape_ical_text(*value)) : Json();
}

Json occurrence_to_json(const Occurrence& occurrence) {
    const Event& event = *occurrence.event;
    const bool repeats = event.is_recurring();
    std::string start = format_ical_time_for_display(format_day(occurrence.day).append(occurrence.time));
    Json zone;
    if (occurrence.time.ends_with('Z')) {
        zone = "UTC";
    } else if (event.zone) {
        zone = *event.zone;
        start.append(" (").append(*event.zone).append(")");
    }
    const auto end = end_of(occurrence);
    return {{"title", unescape_ical_text(event.summary.value_or(""))},
            {"start", std::move(start)},
            {"timeZone", std::move(zone)},
            {"end", end ? Json(format_ical_time_for_display(format_day(end->day) + end->time)) : Json()},
            {"place", text_or_null(event.location)},
            {"repeats", repeats ? Json(*event.rule) : Json()}};
}

// Days on which a repeated event was moved or canceled, with its UID.
using MovedDays = std::set<std::pair<Day, string_view>>;

MovedDays find_moved_days(string_view text, const Window& window) {
    MovedDays moved;
    for_each_event(text, [&](const Event& event) {
        const auto day = event.uid && event.recurrence ? day_of(event, *event.recurrence) : std::nullopt;
        if (day && *day >= window.first && *day <= window.last) moved.emplace(*day, *event.uid);
    });
    return moved;
}

std::set<Day> excluded_days(const Event& event, const Window& window) {
    std::set<Day> days;
    for (const string_view list : event.excluded) {
        for (const string_view item : base::split(list, ',')) {
            const auto day = day_of(event, item);
            if (day && *day >= window.first && *day <= window.last) days.insert(*day);
        }
    }
    return days;
}

// Returns the recurrence rule with its end in the event's time zone.
std::string rule_of(const Event& event) {
    constexpr string_view key = "UNTIL=";
    std::string rule{*event.rule};
    const std::size_t position = rule.find(key);
    if (position == rule.npos) return rule;
    const std::size_t from = position + key.size();
    const std::size_t length = std::min(rule.find(';', from), rule.size()) - from;
    const auto last = day_of(event, string_view{rule}.substr(from, length));
    return last ? rule.replace(from, length, format_day(*last)) : rule;
}

std::vector<Day> days_of(const Event& event, const Window& window, const MovedDays& moved) {
    const Day start = *parse_day(*event.start);
    if (!event.is_recurring())
        return start >= window.first && start <= window.last ? std::vector{start} : std::vector<Day>{};
    const auto rule = RepeatRule::parse(rule_of(event), start);
    if (!rule) return {};
    std::vector<Day> days = rule->days_in(window);
    const std::set<Day> excluded = excluded_days(event, window);
    std::erase_if(days, [&](Day day) {
        return excluded.contains(day) || moved.contains({day, event.uid.value_or("")});
    });
    return days;
}

std::string unfold(std::string text) {
    text = base::replace_all(std::move(text), "\r\n", "\n");
    for (const string_view fold : {"\n ", "\n\t"})
        text = base::replace_all(std::move(text), fold, "");
    return text;
}

template <class Use>
void for_each_valid_event(string_view text, const Use& use) {
    for_each_event(text, [&](Event&& read) {
        if (!read.start || !is_ical_date_value(*read.start) || read.status == "CANCELLED") return;
        use(std::make_shared<const Event>(std::move(read)));
    });
}

// Returns the start in the user's time zone. If the event's zone is unknown, the time stays as written.
std::chrono::local_seconds start_for_user(const Occurrence& occurrence, const base::TimeZone& user_zone) {
    const auto written = written_time(occurrence.day, occurrence.time);
    if (occurrence.time.ends_with('Z')) return user_zone.local(written.time_since_epoch().count());
    const auto zone = occurrence.time.empty() ? std::nullopt : zone_of(*occurrence.event);
    const auto instants = zone ? zone->instants(written) : std::vector<std::int64_t>{};
    return instants.empty() ? written : user_zone.local(instants.front());
}

std::chrono::seconds length_of(const Occurrence& occurrence) {
    const auto end = end_of(occurrence);
    if (!end) return {};
    const auto length = written_time(end->day, end->time) - written_time(occurrence.day, occurrence.time);
    return std::max(length, std::chrono::seconds{});
}

// Returns start and end in the user's time zone: "2026-12-08 09:30 – 10:15".
std::string times_for_user(const Occurrence& occurrence) {
    const auto begin = start_for_user(occurrence, {}).time_since_epoch();
    const auto length = length_of(occurrence);
    const std::string from = base::utc_date_time(begin.count());
    if (length.count() == 0) return from;
    const std::string to = base::utc_date_time((begin + length).count());
    const std::size_t day = std::string_view{"2026-12-08 "}.size();
    return from + " – " + (to.starts_with(from.substr(0, day)) ? to.substr(day) : to);
}

// Adds times for agents, which know neither the user's time zone nor that calendars write the end of an
// all-day event as the day after it.
Json occurrence_for_user(const Occurrence& occurrence) {
    Json record = occurrence_to_json(occurrence);
    if (!occurrence.time.empty()) {
        record["ownTime"] = times_for_user(occurrence);
    } else if (const auto end = end_of(occurrence); end && end->day > occurrence.day) {
        record["lastDay"] = format_ical_time_for_display(format_day(end->day - std::chrono::days{1}));
    }
    return record;
}

// The first occurrences by start. Equal ones stay in the order in which they were added.
class FirstOccurrences {
  public:
    // Returns false if the occurrence is too late.
    bool add(Occurrence occurrence) {
        constexpr std::size_t limit = 80;
        if (found_.size() == limit && occurrence >= *found_.rbegin()) return false;
        found_.insert(std::move(occurrence));
        if (found_.size() > limit) found_.erase(std::prev(found_.end()));
        return true;
    }
    Json records() const {
        Json records = Json::array();
        for (const Occurrence& occurrence : found_)
            records.push_back(occurrence_for_user(occurrence));
        return records;
    }

  private:
    std::multiset<Occurrence, std::less<>> found_;
};

// Whether any part of the occurrence falls on a day of the window.
bool overlaps(const Window& window, const Occurrence& occurrence, const base::TimeZone& user_zone) {
    using namespace std::chrono;
    const local_seconds begin = start_for_user(occurrence, user_zone);
    const local_seconds last = begin + std::max(length_of(occurrence) - 1s, 0s);
    const auto day_of = [](local_seconds time) { return Day{floor<days>(time).time_since_epoch()}; };
    return day_of(begin) <= window.last && day_of(last) >= window.first;
}

}  // namespace

Json parse_icalendar(std::string text, const Window& window) {
    using std::chrono::days;
    constexpr days max_recurring_length{60};
    text = unfold(std::move(text));
    const base::TimeZone user_zone;
    const MovedDays moved =
        find_moved_days(text, {window.first - max_recurring_length - days{2}, window.last + days{1}});
    FirstOccurrences first;
    for_each_valid_event(text, [&](const std::shared_ptr<const Event>& event) {
        const string_view time = event->start->substr(8);
        days before = std::chrono::ceil<days>(length_of({*parse_day(*event->start), time, event})) + days{1};
        if (event->is_recurring()) before = std::min(before, max_recurring_length + days{1});
        // One more day on either side, since it may be another day in other time zones.
        for (const Day day : days_of(*event, {window.first - before, window.last + days{1}}, moved)) {
            const Occurrence occurrence{day, time, event};
            if (overlaps(window, occurrence, user_zone) && !first.add(occurrence)) return;
        }
    });
    return first.records();
}

}  // namespace calendar
