#pragma once

#include <string>
#include <string_view>

#include "store/connection.h"

namespace runs {

// Returns the first line that isn't blank as plain text of about 60 characters. Empty if there is none.
std::string short_title(std::string_view text);

// Returns the name of a run for lists and notifications: the request in one line of plain text. Runs that
// were only asked to continue are named after their conversation, since their requests are all the same.
std::string name_of_run(store::Connection& db, const Json& task);

// Names a new conversation after its first message, even if that got no answer, or after `request` if it has
// no message yet. An existing title stays.
void title_conversation(store::Connection& db, std::string_view conversation, std::string_view request);

// Returns the title to be shown. A conversation that has no title yet is named after its first request.
std::string title_or_request(store::Connection& db, std::string_view conversation, std::string_view title);

}  // namespace runs
