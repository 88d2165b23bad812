#pragma once

#include "connections/github.h"

namespace connections {

// Reads from a connected repository what the payload selects with `operation` and `path`: its summary, its
// open issues or one text file. Fails if another GitHub user is signed in, or if the name now belongs to
// another repository.
Json read_github_snapshot(const GitHub& github, const Json& connection, const Json& payload);

}  // namespace connections
