#pragma once

#include <string>
#include <string_view>

#include "store/connection.h"

namespace runs {

// The first line that says something, as plain text of about 60 characters; empty when there is none.
std::string short_title(std::string_view text);

// What lists and notifications call a run: what was asked, in one line of plain text. Those that only go on
// with something all ask for the same, so they are called by their conversations.
std::string name_of_run(store::Connection& db, const Json& task);

// Names a new conversation after what it began with, also where that came to nothing; before it has any
// message, after `request`. One that has a title keeps it.
void title_conversation(store::Connection& db, std::string_view conversation, std::string_view request);

// The title as it is shown: a conversation that nobody has answered yet is called by what was asked.
std::string title_or_request(store::Connection& db, std::string_view conversation, std::string_view title);

}  // namespace runs
