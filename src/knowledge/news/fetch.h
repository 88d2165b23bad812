#pragma once

#include <stop_token>
#include <string>

namespace news {

struct Fetched {
    std::string text;
    std::string problem;          // a few words for agents and people; then there is no text
    bool may_be_offline = false;  // no network would look like this
};

// What stands at a public web address, decoded. Of a longer answer only the beginning.
Fetched fetch_page(const std::string& address, const std::stop_token& stop);
Fetched fetch_feed(const std::string& address, const std::stop_token& stop);

}  // namespace news
