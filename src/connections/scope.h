#pragma once

#include <string>

#include "store/connection.h"

namespace connections {

// Agent, account and project that a connection is for.
struct Scope {
    std::string agent;
    store::Record account;
    std::string project;
};

// Reads `accountId`, `agentId` and `projectId`. Fails with a message if one is missing or invalid.
Scope check_connection_scope(store::Connection& db, const Json& payload);

// Returns a hash of the value. The user's confirmation refers to it.
std::string digest_json_value(const Json& value);

}  // namespace connections
