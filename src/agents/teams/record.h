#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include "base/json.h"

// A team is a lead and up to three workers with one objective. All that its next stage needs stands in one
// settings row, the team run:
//   id, kind, status        "running", "completed", "blocked", "cancelled" or "interrupted"
//   snapshot                what the person has confirmed (snapshot.h)
//   taskIds, activeTaskId   its members' tasks, oldest first, and the one that it waits for
//   assignments, order …    the lead's plan (stages.h)
//   workerOutputs           what the workers handed in (results.h)
namespace teams {

inline constexpr std::string_view kind = "team-run";

// What a member's task is for, in its `teamStage`.
namespace stage {
inline constexpr std::string_view planning = "planning";
inline constexpr std::string_view worker = "worker";
inline constexpr std::string_view review = "review";
}  // namespace stage

// Those of the snapshot: the lead, then the workers.
const Json& lead_of(const Json& run);
const Json& workers_of(const Json& run);  // an empty array when there are none
const Json& agent_id(const Json& member);

bool may_change_files(const Json& member);

// A count or position in the record; 0 when there is none.
std::size_t number(const Json& run, std::string_view key);

// The element, or JSON null.
const Json& at(const Json& list, std::size_t index);

// Adds the value unless the list has an equal one.
void add_once(Json& list, const Json& value);

// What the workers handed in, to be read without the lead's check; empty when nobody has written anything.
std::string join_worker_outputs(const Json& run);

}  // namespace teams
