#pragma once

#include "connections/github.h"

namespace connections {

// Reads from a connected repository what the payload names: its summary, its open issues or one text file
// (`operation`, `path`). Fails when another person is signed in since, or the repository is another one.
Json read_github_snapshot(const GitHub& github, const Json& connection, const Json& payload);

}  // namespace connections
