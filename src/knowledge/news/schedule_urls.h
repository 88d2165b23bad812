#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"

// Addresses in a schedule: the pages that it watches and its news feeds.
namespace news {

std::vector<std::string> watched_pages(const Json& schedule);
std::vector<std::string> feeds(const Json& schedule);
std::int64_t news_hours(const Json& schedule);

// Adds "https://" to addresses such as "example.org/jobs".
void complete_urls(Json& schedule);

// Fail with the message of the first rule that is violated.
void check_watched_pages(const Json& schedule);
void check_feeds(const Json& schedule);

}  // namespace news
