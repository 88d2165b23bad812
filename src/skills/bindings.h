#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "store/connection.h"
#include "tools/environments/bindings.h"

// Reviewed skill packages that agents have for runs with one account. Each binding contains the files that
// the user has read.
namespace skills {

using environments::Place;

// Assigns a package from review_package() to an agent. Fails if it has changed since the user saw it.
Json bind_package(store::Connection& db, const Json& account, const Json& package, std::string_view digest,
                  const Place& place);

// Copy a stored binding to another agent, project or account. preview_copy() returns what will be assigned,
// with a digest of all of it; copy_package() then assigns exactly that.
Json preview_copy(store::Connection& db, const Json& account, const Json& request);
Json copy_package(store::Connection& db, const Json& account, const Json& request);

// Replaces the package by the reviewed text of its SKILL.md. Agents that may change files can't use packages.
Json use_text_instead(store::Connection& db, const Json& account, std::string_view id);

// Returns the packages for a run, oldest first.
std::vector<store::Record> packages_for(store::Connection& db, const Json& account, const Place& place);

}  // namespace skills
