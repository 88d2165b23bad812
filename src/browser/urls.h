#pragma once

#include <string>
#include <string_view>

namespace browser {

// Returns the address that a browser opens if it is given none.
std::string start_page();

// Returns the normalized address. Fails with a message for the user if it isn't a web address.
std::string check_web_address(std::string_view text);

// Converts what the user typed to an address, or to a web search if it doesn't look like one.
std::string url_from_input(std::string_view typed);

// Returns the host without "www.", such as "example.com", as the title of a tab.
std::string site_of(std::string_view url);

}  // namespace browser
