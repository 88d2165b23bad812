#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "store/connection.h"

namespace store {

// What the user decides about a conversation: its project, own title, pin, archive, tags and the account and
// model for its next run. Kept apart from the conversation's header, which chats and imports write.
// What can't be read reads as none, and nothing is written over it.
Record load_organization(Connection& db, std::string_view conversation);
Record load_needed_organization(Connection& db, std::string_view conversation);  // fails then
const Record& no_organization();  // what a conversation without one has
void save_organization(Connection& db, std::string_view conversation, const Json& organization);

// The same from the front end: bounded, and found by its new title and tags.
void replace_organization(Connection& db, std::string_view conversation, const Json& organization);

// Changes single members; gives the whole organization back.
Json patch_organization(Connection& db, std::string_view conversation, const Json& patch);

// Changes many, each by its id: all of them or none. What is no longer there is passed over. Gives the
// changes back that undo it.
Json patch_organizations(Connection& db, const Json& patches);

// An empty project takes a conversation out of its own.
void set_project(Connection& db, std::string_view conversation, std::string_view project);

// Moves them all or none.
void assign_conversations(Connection& db, const std::vector<std::string>& conversations,
                          std::string_view project);

// Null, empty or one of the effort words that a run can have.
bool is_effort(const Json& value);

}  // namespace store
