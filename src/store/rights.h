#pragma once

#include "base/json.h"

// What an agent may do, for one run or always. Records say it in words, which are read here alone.
namespace store {

// With each it may do more than with the one before.
enum class Rights {
    answers,  // and reads what it was given
    files,    // changes files in its folder
    asks,     // does anything else once the person has said yes
    everything
};
inline bool may_change_files(Rights rights) {
    return rights >= Rights::files;
}
inline bool may_leave_its_folder(Rights rights) {
    return rights >= Rights::asks;
}

// A word that nobody knows gives no right to an agent, and lets a run that may work ask before each step.
Rights rights_of_agent(const Json& agent);
Rights rights_of_run(const Json& task);

// What a run without such rights gets: a look into its project's folder, or only what it is sent.
bool reads_project(const Json& task);
bool only_answers(const Json& task);

// The words themselves, for whoever writes a record.
std::string_view word_of_agent(Rights rights);
std::string_view word_of_run(Rights rights);  // that may work

}  // namespace store
