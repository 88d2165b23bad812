#pragma once

#include <string_view>

#include "connections/github.h"

// A connection gives one agent, with one account and in one project, data from a GitHub repository. It has
// three kinds of settings rows: the connection itself, the last data read for a preview, and the data that
// the user has approved. Each step names the digest of what the user saw, and fails if that has changed. The
// workspace is never locked during a request to GitHub.
namespace connections {

Json connect(store::Workspace& workspace, const GitHub& github, const Json& payload);
Json check(store::Workspace& workspace, const GitHub& github, const Json& payload);
Json preview_data(store::Workspace& workspace, const GitHub& github, const Json& payload);

Json disconnect(store::Connection& db, const Json& payload);  // also revokes all approved data
Json apply_data(store::Connection& db, const Json& payload);
Json disable_data(store::Connection& db, const Json& payload);

// Fails unless the connection is enabled and its account unchanged.
store::Record load_active_service_connection(store::Connection& db, std::string_view id);

// Returns a hash of what the connection connects: agent, account, project, `gh` program, GitHub user and
// repository.
std::string digest_of_connection(const Json& connection);

}  // namespace connections
