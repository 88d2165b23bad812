#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "store/connection.h"

namespace store {

// The user's settings for a conversation: project, title, pin, archive, tags, and the account and model for
// its next run. Stored apart from the header, which chats and imports write. Returns the defaults if they
// can't be read. Saving then fails, so that an unreadable row is never overwritten.
Record load_organization(Connection& db, std::string_view conversation);
Record load_organization_strict(Connection& db, std::string_view conversation);  // fails if unreadable
const Record& default_organization();
void save_organization(Connection& db, std::string_view conversation, const Json& organization);

// Saves the organization from the front end: checks its size and updates the search index.
void replace_organization(Connection& db, std::string_view conversation, const Json& organization);

// Changes single members and returns the whole organization.
Json patch_organization(Connection& db, std::string_view conversation, const Json& patch);

// Applies patches by conversation id, all or none. Skips conversations that no longer exist. Returns the
// patches that undo the change.
Json patch_organizations(Connection& db, const Json& patches);

// An empty `project` removes the conversation from its project.
void set_project(Connection& db, std::string_view conversation, std::string_view project);

// Moves all conversations or none.
void assign_conversations(Connection& db, const std::vector<std::string>& conversations,
                          std::string_view project);

// Whether the value is null, empty or one of `efforts`.
bool is_effort(const Json& value);

}  // namespace store
