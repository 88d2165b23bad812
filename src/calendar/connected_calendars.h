#pragma once

#include <limits>
#include <stop_token>
#include <string>

#include "store/connection.h"

// Connected calendars: settings rows "calendar:…" with the `name` and the private address `url`.
namespace calendar {

// Returns calendars in the order in which they were connected, without removed ones.
std::vector<store::Record> load_connected_calendars(
    store::Connection& db, std::size_t max_count = std::numeric_limits<std::size_t>::max());

// For the user: {calendars: [{id, name, events, error}]} for the next two weeks. `error` is true if the
// calendar can't be read.
Json fetch_calendars_overview(const std::vector<store::Record>& calendars, const std::stop_token& stop = {});

// For an agent: the events as JSON text, with the reason if a calendar can't be read. `calendars` is [{name,
// url}].
std::string read_calendar_events_for_agent(const Json& calendars, std::int64_t days);

}  // namespace calendar
