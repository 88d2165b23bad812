#pragma once

#include "store/connection.h"

namespace store {

inline constexpr std::int64_t newest_schema = 1;
std::int64_t schema_version(Connection& db);  // 0 before there are tables

// Lets the file shrink later (disk_space.h). Only possible before anything is written to it.
void enable_incremental_vacuum(Connection& db);

// Creates the tables and indexes of a workspace that are missing.
void complete_schema(Connection& db);

const std::vector<std::string>& workspace_tables();
std::string type_in_schema(Connection& db, std::string_view name);  // "table", "view" …; empty if missing

}  // namespace store
