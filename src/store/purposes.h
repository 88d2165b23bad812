#pragma once

#include "base/json.h"

namespace store {

class QuickRecord;

// Why a run takes place. Most runs answer a message in a chat; each other purpose is a row of purposes.cpp
// that says in what its runs differ from those.
struct Purpose {
    const char* mark = nullptr;  // the member of a task's record that tells it

    bool is_chat = true;  // its request is a message in the chat, to which the person can add while it runs
    bool answers_in_chat = true;  // else its answer is kept elsewhere, and nobody watches it grow
    bool has_tools = true;        // else it gets its messages and nothing more: no folder, tools or files
    bool goes_on = true;  // its agent may go on from it: in its session, with another part, with more tools
    bool is_followed_up = true;   // an advisor may look at it, and the summary of its conversation is due
    bool is_announced = true;     // the desktop tells of its end
    const char* title = nullptr;  // under which it does so, however the run ended
    bool is_part = false;         // of other work: who tells of it tells what that is for, not its answer
    bool gives_way = false;       // whatever else waits for its agent or chat comes first, even if it runs
    bool is_work = true;          // else it only looks at the work of others, and statistics leave it out
    const char* automatic = nullptr;  // its name among the work that nobody asked for, in what agents used
    bool starts_unasked = true;       // without an agent, when it only answers, it needs no approval
    const char* backups = nullptr;    // who may go on with it is told here in its record, not by its agent

    // Whose chat it makes of the one in which it stands.
    enum { persons, reports, nobodys } chat = persons;
};

const Purpose& purpose_of(const Json& task);
const Purpose& read_purpose(const QuickRecord& task);

// Work that the app does for itself, and what the person has put away: no list of runs shows it.
template <class AnyRecord>
bool is_hidden_run(const AnyRecord& task) {
    return task.flag("quiet") || task.flag("hidden") || !task.text("memorySummary").empty();
}

// Another agent wrote it, or answers with it, as the record of a run and the facts of its message tell.
inline bool is_from_agent(const Json& record) {
    return !base::member(record, "askedBy").is_null() || !base::member(record, "answeredBy").is_null();
}

}  // namespace store
