#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"

// What a schedule has the app read: pages that it watches, feeds that its news come from.
namespace news {

std::vector<std::string> watched_pages(const Json& schedule);
std::vector<std::string> feeds(const Json& schedule);
std::int64_t hours_of_news(const Json& schedule);

// People write "example.org/jobs".
void complete_addresses(Json& schedule);

// Fail with the sentence of the first rule that does not hold.
void check_watched_pages(const Json& schedule);
void check_feeds(const Json& schedule);

}  // namespace news
