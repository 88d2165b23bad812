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

// Returns the newest 15 stories of an RSS or Atom feed that have a title, a complete web address and a
// complete date. The feed doesn't have to be valid XML, since few are.
std::vector<Story> parse_feed(const std::string& address, std::string_view text);

bool looks_like_feed(std::string_view text);

}  // namespace news
