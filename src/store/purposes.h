#pragma once

#include "base/json.h"

namespace store {

class QuickRecord;

// Why a run takes place. Most runs answer a message in a chat. Every other purpose has a row in purposes.cpp
// with its differences from those.
struct Purpose {
    const char* mark = nullptr;  // task member that marks runs with this purpose

    bool is_chat = true;          // answers a chat message, to which the user can add while it runs
    bool answers_in_chat = true;  // false: its answer is stored elsewhere and not streamed
    bool has_tools = true;        // false: gets only messages; no folder, tools or files
    bool may_continue = true;     // its agent may resume the session, add a part or get more tools
    bool is_followed_up = true;   // may be reviewed by an advisor; updates the chat's summary
    bool is_announced = true;     // desktop notifications tell its end and when it needs the user
    const char* title = nullptr;  // title of the notification at its end, whatever the outcome
    bool is_part = false;         // part of a team's work, which notifications name instead of its answer
    bool is_preemptible = false;  // yields to other work of its agent or chat, even while it runs
    bool is_work = true;          // false: only examines other runs; not in statistics
    const char* automatic_work_name = nullptr;  // its name in the usage of automatic work
    bool starts_without_approval = true;        // needs no approval if it has no agent and only answers
    const char* fallback_accounts = nullptr;    // task member with its fallback accounts; null: the agent's

    // Whose chat its conversation becomes.
    enum { user, reports, colleagues, none } chat = user;
};

const Purpose& purpose_of(const Json& task);
const Purpose& read_purpose(const QuickRecord& task);

// Whether lists of runs omit it: internal work of the app, and runs that the user has hidden.
template <class AnyRecord>
bool is_hidden_run(const AnyRecord& task) {
    return task.flag("quiet") || task.flag("hidden") || !task.text("memorySummary").empty();
}

// Whether another agent wrote the message or answers it, according to a run's record or a message's metadata.
inline bool is_from_agent(const Json& record) {
    return !base::member(record, "askedBy").is_null() || !base::member(record, "answeredBy").is_null();
}

}  // namespace store
