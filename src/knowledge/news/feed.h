#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace news {

struct Story {
    std::string title;
    std::string link;
    std::string source;   // the feed's name
    std::string summary;  // may be empty
    std::int64_t published = 0;
};

// The newest 15 stories of an RSS or Atom feed that have a headline, a whole web address and a whole date.
// Feeds are rarely proper XML, so none is expected.
std::vector<Story> read_feed(const std::string& address, std::string_view text);

bool looks_like_feed(std::string_view text);

}  // namespace news
