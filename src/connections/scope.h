#pragma once

#include <string>

#include "store/connection.h"

namespace connections {

// For whom something is connected.
struct Scope {
    std::string agent;
    store::Record account;
    std::string project;
};

// Reads `accountId`, `agentId` and `projectId`. Fails with what is missing.
Scope check_connection_scope(store::Connection& db, const Json& payload);

// Equal for equal values: what the person confirms is named by it.
std::string digest_json_value(const Json& value);

}  // namespace connections
