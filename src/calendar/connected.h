#pragma once

#include <limits>
#include <stop_token>
#include <string>

#include "store/connection.h"

// Each calendar is a settings row "calendar:…" with its `name` and its private address `url`.
namespace calendar {

// In the order in which they were connected, without those that were removed.
std::vector<store::Record> first_live_calendar_connections(
    store::Connection& db, std::size_t most = std::numeric_limits<std::size_t>::max());

// For the person: {calendars: [{id, name, events, error}]} of the next two weeks. Where `error` is true, that
// one can't be read.
Json fetch_calendars_overview(const std::vector<store::Record>& calendars, const std::stop_token& stop = {});

// For an agent: the same as one text, with the reason where one can't be read. Takes [{name, url}].
std::string read_calendar_events_for_agent(const Json& calendars, std::int64_t days);

}  // namespace calendar
