#pragma once

#include <string>
#include <string_view>

namespace browser {

// Where a browser begins that was told no address.
std::string start_page();

// The address in its normal form. Fails with what the person can do about one that is none of a web page.
std::string check_web_address(std::string_view text);

// What the person types is an address, or else what to search the web for.
std::string address_of(std::string_view typed);

// "example.com", as a tab is called.
std::string site_of(std::string_view address);

}  // namespace browser
