#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "net/url.h"

namespace net {

// Returns the origin of an external service: "https://api.openai.com" for "openai-api", followed by the
// version if it has one. The table in hosts.cpp lists every service that the program itself contacts.
const char* service_origin(std::string_view name);

// Checks an address that a service has returned, and to which files and keys are sent. Returns nullopt unless
// it is plain https and the host is allowed for the purpose, such as "youtube-uploads".
std::optional<Url> allowed_service_url(std::string_view purpose, std::string_view address);

// Returns the address to connect to instead of `origin`. Always nullopt in the app, so that no setting can
// redirect a user's keys. Test programs link another version of this function (tests/standins/redirects.h).
std::optional<std::string> test_redirect(std::string_view origin);

// Returns the address of the maker's service for feedback and new versions, such as "https://example.com".
// There is none yet, so nothing is contacted.
std::optional<std::string> vendor_url();

// Returns the address of the relay that connects phones on other networks to this computer, such as
// "https://relay.example.com". There is none yet; a workspace may name its own.
std::optional<std::string> relay_url();

}  // namespace net
