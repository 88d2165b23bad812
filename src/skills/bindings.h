#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "store/connection.h"
#include "tools/environments/bindings.h"

// Bindings of skill packages: each assigns a package to an agent for its runs with one account, and contains
// the files that the user has reviewed.
namespace skills {

using environments::BindingTarget;

// Assigns a package from review_package() to an agent. Fails if it has changed since the user saw it.
Json bind_package(store::Connection& db, const Json& account, const Json& package, std::string_view digest,
                  const BindingTarget& target);

// Copy a stored binding to another agent, project or account. preview_copy() returns what will be assigned,
// with a digest of all of it; copy_package() then assigns exactly that.
Json preview_copy(store::Connection& db, const Json& account, const Json& request);
Json copy_package(store::Connection& db, const Json& account, const Json& request);

// Replaces the package by the reviewed text of its SKILL.md. Agents that may change files can't use packages.
Json replace_with_text(store::Connection& db, const Json& account, std::string_view id);

// Returns the packages for a run, oldest first.
std::vector<store::Record> packages_for(store::Connection& db, const Json& account,
                                        const BindingTarget& target);

}  // namespace skills
