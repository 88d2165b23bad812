#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "net/url.h"

namespace net {

// Every service outside of this machine that the program itself contacts stands in one table, by a name such
// as "openai". Gives its origin, "https://api.openai.com", with the version where the service has one.
const char* outside(std::string_view name);

// Services name some addresses themselves, to which files and keys go then: "youtube-uploads". Beside the
// table stands where each may lead. Nothing for any other address, and for what isn't plain https.
std::optional<Url> handed_out(std::string_view purpose, std::string_view address);

// Where connections to an origin go instead: always nowhere else in the program. Test programs link their own
// version of this one function (tests/standins/redirects.h), so that no setting can send a user's keys
// astray.
std::optional<std::string> redirected(std::string_view origin);

// The maker's own service, for feedback and new versions: "https://example.com". There is none yet, and then
// nothing is contacted.
std::optional<std::string> maker();

// The relay that brings phones on other networks to this computer: "https://relay.example.com". There is none
// yet; a workspace may name one of its own.
std::optional<std::string> relay();

}  // namespace net
