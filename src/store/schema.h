#pragma once

#include "store/connection.h"

namespace store {

inline constexpr std::int64_t newest_schema = 1;
std::int64_t schema_version(Connection& db);  // 0 before there are tables

// For a file in which nothing is written yet: it can become smaller later (disk_room.h).
void let_file_shrink(Connection& db);

// Adds the tables and indexes of a workspace that a database lacks.
void complete_schema(Connection& db);

const std::vector<std::string>& workspace_tables();
std::string type_in_schema(Connection& db, std::string_view name);  // "table", "view" …; empty without it

}  // namespace store
