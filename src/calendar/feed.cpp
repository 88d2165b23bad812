#include "calendar/feed.h"

#include <algorithm>

#include "base/local_time.h"
#include "base/text.h"
#include "base/time.h"
#include "calendar/events.h"
#include "net/http.h"

namespace calendar {

namespace {

using namespace std::chrono_literals;

std::string normalize_url(std::string_view given) {
    given = base::trim(given);
    constexpr std::string_view other_scheme = "webcal://";
    std::string url = given.starts_with(other_scheme)
                          ? "https://" + std::string{given.substr(other_scheme.size())}
                          : std::string{given};
    if (!url.starts_with("https://")) throw Failure{"Use the calendar's private https or webcal address"};
    return url;
}

const char* message_for(const net::HttpFailure& failure) {
    using enum net::HttpFailure::Reason;
    switch (failure.reason) {
        case invalid_url:
            return "This is not a calendar address";
        case private_address:
            return "Addresses in your own network or on this computer are not read for agents";
        case unknown_host:
            return "This address cannot be found";
        case too_large:
            return "The calendar is too large";
        default:
            return failure.response_started ? "Cannot read the calendar" : "Cannot reach the calendar";
    }
}

std::string download(std::string_view url, const std::stop_token& stop) {
    try {
        net::Response response =
            net::send({.url = normalize_url(url),
                       .headers = {{"User-Agent", "Tavrel"}},  // some servers reject clients without a name
                       .timeout = 20s,
                       .max_bytes = 8 << 20,
                       .redirects = 4,
                       .allowed_hosts = net::Request::public_only,
                       .stop = stop});
        if (response.is_success()) return std::move(response.body);
    } catch (const net::HttpFailure& failure) {
        throw Failure{message_for(failure)};
    }
    throw Failure{"The calendar address did not answer; check that it is the private address"};
}

std::string download_calendar(std::string_view url, const std::stop_token& stop) {
    std::string text = download(url, stop);
    if (!base::is_utf8(text)) text = base::valid_utf8(text);
    if (text.find("BEGIN:VCALENDAR") == text.npos) throw Failure{"This address is not a calendar"};
    return text;
}

std::chrono::days clamp_days(std::int64_t days) {
    return std::chrono::days{std::clamp<std::int64_t>(days, 1, 60)};
}

// Returns the day in the user's time zone.
Day today() {
    return Day{std::chrono::floor<std::chrono::days>(base::TimeZone{}.local(base::now_seconds()))
                   .time_since_epoch()};
}

}  // namespace

Json fetch_ical_calendar_events(std::string_view url, std::int64_t days, const std::stop_token& stop) {
    const Day first = today();
    return parse_icalendar(download_calendar(url, stop), {first, first + clamp_days(days)});
}

std::string last_upcoming_day(std::int64_t days) {
    return base::utc_date(std::chrono::sys_seconds{today() + clamp_days(days)}.time_since_epoch().count());
}

}  // namespace calendar
