#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include "base/json.h"

// A team is a lead and up to three workers with one objective. Its team run is a settings row with everything
// that the next stage needs:
//   id, kind, status        "running", "completed", "blocked", "cancelled" or "interrupted"
//   snapshot                what the user has confirmed (snapshot.h)
//   taskIds, activeTaskId   tasks of its members, oldest first, and the one that it waits for
//   assignments, order …    the lead's plan (stages.h)
//   workerOutputs           results of the workers (results.h)
namespace teams {

inline constexpr std::string_view team_run_kind = "team-run";

// Values of `teamStage`, which tells the purpose of a member's task.
namespace stage {
inline constexpr std::string_view planning = "planning";
inline constexpr std::string_view worker = "worker";
inline constexpr std::string_view review = "review";
}  // namespace stage

// Return the lead and the workers of the snapshot.
const Json& lead_of(const Json& run);
const Json& workers_of(const Json& run);  // an empty array if there are none
const Json& agent_id(const Json& member);

bool may_change_files(const Json& member);

// Returns a count or index from the record, 0 if it is missing.
std::size_t number(const Json& run, std::string_view key);

// Returns the element, JSON null if there is none.
const Json& element_or_null(const Json& list, std::size_t index);

// Adds the value unless the list has an equal one.
void add_once(Json& list, const Json& value);

// Returns the workers' results for reading without the lead's check. Empty if nobody has written anything.
std::string join_worker_outputs(const Json& run);

}  // namespace teams
