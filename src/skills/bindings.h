#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "store/connection.h"
#include "tools/environments/bindings.h"

// Reviewed packages that agents have for their runs with one account, each with the files that the person
// read.
namespace skills {

using environments::Place;

// Gives the package, as review_package() shows it now, to an agent if it is still what the person saw.
Json bind_package(store::Connection& db, const Json& account, const Json& package, std::string_view digest,
                  const Place& place);

// Copies a stored binding for another agent, project or account: first what would be bound, under a digest of
// all of it, then exactly that.
Json preview_copy(store::Connection& db, const Json& account, const Json& request);
Json copy_package(store::Connection& db, const Json& account, const Json& request);

// In place of a package its agent gets the text of its SKILL.md, as it was reviewed. Agents that work get no
// packages.
Json use_text_instead(store::Connection& db, const Json& account, std::string_view id);

// The packages that go along with a run, oldest first.
std::vector<store::Record> packages_for(store::Connection& db, const Json& account, const Place& place);

}  // namespace skills
