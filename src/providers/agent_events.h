#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/json.h"

namespace providers {

// What came back from a call, by its id.
struct Printed {
    std::string call;
    std::string text;
    bool failed = false;  // refused, or gone wrong
};

// What an agent has started and does not wait for.
struct BackgroundTask {
    std::string id;
    std::string name;  // as the agent calls it
    std::string call;  // that began it, where an event tells it
};

// What one event of an agent program means for its run. Each program has a reader of its own
// (agent_programs.h) that finds this in the program's words.
struct AgentEvent {
    std::vector<Json> activity;         // what the person sees of its work
    std::vector<Printed> printed;       // by its calls; commands show it, and what failed
    std::string text;                   // what it says while it works
    std::optional<std::string> answer;  // what it answers; more than one of them belong together
    std::optional<Json> plan;           // its list of steps, when it changed
    std::int64_t context_tokens = 0;    // the size of the prompt that it sent last; 0: not told
    Json limit;                         // the state of the account's usage limit, when it was told
    std::string model;                  // the one that answers
    Json usage;                         // the token counts of the whole run (accounts/token_usage.h)
    bool ends_turn = false;             // whatever was asked has its answer
    std::optional<std::vector<BackgroundTask>> background;  // all of these, when that changed
    BackgroundTask started;                                 // one of them
    std::optional<std::string> failure;                     // the turn failed; the sentence for the user
    bool is_limit = false;                                  // and that is because the account is used up
    std::string session;                                    // what the program calls the session that begins
    std::string complaint;  // what went wrong, in its words; it may still go on
    bool gives_up = false;  // it does not
    Json reply;             // what it waits for as a line of its input

    // Some programs also show how their words grow. Such an event says nothing that does not come again as a
    // whole: only the person's page wants it. Where nothing comes again, `settles` tells when what has grown
    // is complete and part of the answer.
    bool is_glimpse = false;
    bool settles = false;
    bool begins_part = false;  // whatever it was writing before is complete
    std::string growing;       // the next piece of a text
};

}  // namespace providers
