#pragma once

#include <string_view>

#include "connections/github.h"

// A connection lets one agent, with one account and in one project, know things of a GitHub repository. Three
// settings rows belong to it: the connection itself, what was last read for the person to look at, and what
// of that they have approved. Each step names by its digest what the person saw, and is refused when that has
// changed since. The workspace is never locked while GitHub is asked.
namespace connections {

Json connect(store::Workspace& workspace, const GitHub& github, const Json& payload);
Json check(store::Workspace& workspace, const GitHub& github, const Json& payload);
Json preview_data(store::Workspace& workspace, const GitHub& github, const Json& payload);

Json disconnect(store::Connection& db, const Json& payload);  // and takes back all that was approved
Json apply_data(store::Connection& db, const Json& payload);
Json disable_data(store::Connection& db, const Json& payload);

// Fails unless the connection is switched on and its account is still the same.
store::Record load_active_service_connection(store::Connection& db, std::string_view id);

// Stands for whom it connects to what.
std::string digest_of_connection(const Json& connection);

}  // namespace connections
