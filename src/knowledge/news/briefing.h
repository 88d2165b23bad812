#pragma once

#include <stop_token>

#include "base/json.h"
#include "knowledge/news/feed.h"

namespace news {

struct Briefing {
    std::vector<Story> stories;      // newest first, at most 60, taken from the feeds in turn
    std::vector<std::string> notes;  // about feeds without new stories
};

// Returns the stories of the last `hours`.
Briefing read_news(const std::vector<std::string>& feeds, std::int64_t hours, const std::stop_token& stop);

// Returns the state of each feed, for the user who chooses them: {address, name, stories, newest, headline}
// or {address, problem}.
Json test_feeds(const std::vector<std::string>& feeds, const std::stop_token& stop);

}  // namespace news
