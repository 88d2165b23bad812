#pragma once

#include <stop_token>
#include <string>

namespace news {

struct FetchResult {
    std::string text;
    std::string problem;          // short reason for agents and the user if there is no text
    bool may_be_offline = false;  // a missing network could be the reason
};

// Return the decoded text at a public web address. If it is too long, only the beginning.
FetchResult fetch_page(const std::string& address, const std::stop_token& stop);
FetchResult fetch_feed(const std::string& address, const std::stop_token& stop);

}  // namespace news
