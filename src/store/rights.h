#pragma once

#include "base/json.h"

// Permissions of an agent, in general or for one run. Only these functions interpret the words in records.
namespace store {

// Each level includes the ones before it.
enum class Rights {
    answers,  // and reads what it was given
    files,    // changes files in its folder
    asks,     // does anything else after the user's approval
    everything
};
inline bool may_change_files(Rights rights) {
    return rights >= Rights::files;
}
inline bool may_leave_its_folder(Rights rights) {
    return rights >= Rights::asks;
}

// An unknown word gives an agent no permissions. A run that may work asks before each step then.
Rights rights_of_agent(const Json& agent);
Rights rights_of_run(const Json& task);

// Access of a run without those permissions: it reads the project's folder, or only what it is sent.
bool reads_project(const Json& task);
bool only_answers(const Json& task);

// Return the words for a record.
std::string_view agent_permission_value(Rights rights);
std::string_view run_access_value(Rights rights);  // for a run that may work

}  // namespace store
