#pragma once

#include <stop_token>

#include "base/json.h"
#include "knowledge/news/feed.h"

namespace news {

struct Briefing {
    std::vector<Story> stories;      // newest first, at most 60, and no feed crowds out the others
    std::vector<std::string> notes;  // on feeds that gave nothing new
};

// What the feeds published in the last hours.
Briefing read_news(const std::vector<std::string>& feeds, std::int64_t hours, const std::stop_token& stop);

// How each feed is doing, for the person who chooses them: {address, name, stories, newest, headline} or
// {address, problem}.
Json look_at_feeds(const std::vector<std::string>& feeds, const std::stop_token& stop);

}  // namespace news
