#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/json.h"

namespace providers {

// Result of a tool call.
struct ToolResult {
    std::string call;
    std::string text;
    bool failed = false;  // the call was refused or has failed
};

// Command or subagent that an agent has started without waiting for it.
struct BackgroundTask {
    std::string id;
    std::string name;  // description by the agent
    std::string call;  // id of the tool call that started it, if known
};

// Meaning of one event of an agent program for its run. Each program has its own parser for them
// (agent_programs.h).
struct AgentEvent {
    std::vector<Json> activity;            // steps for the user
    std::vector<ToolResult> tool_results;  // results of tool calls; shown for commands and failures
    std::string text;                      // text that the agent writes while it works
    bool is_for_user = false;              // the user has to see this text, even if the agent writes more
    std::optional<std::string> answer;     // the answer, or a further part of it
    std::optional<Json> plan;              // its list of steps, if changed
    std::int64_t context_tokens = 0;       // size of the latest prompt; 0 if not reported
    Json limit;                            // state of the account's usage limit, if reported
    std::string model;                     // the model that answers
    Json usage;                            // the token counts of the whole run (accounts/token_usage.h)
    bool ends_turn = false;                // everything asked so far has its answer
    std::optional<std::vector<BackgroundTask>> background;  // all that are running, if changed
    BackgroundTask started_task;                            // a background task that has just started
    std::optional<std::string> failure;                     // the turn has failed; message for the user
    bool is_limit = false;      // it has failed because of the account's usage limit
    std::string session;        // id of the session that begins
    std::string error_message;  // error message of the program, which may still continue
    bool is_fatal = false;      // the program doesn't continue after that error
    Json reply;                 // message that the program expects on its input, null if none

    // Streaming (`is_delta`): pieces of a text that the agent is still writing. If the program sends the
    // complete text again later, they only update the page. Otherwise `completes_text` tells when the
    // streamed text is complete and part of the answer.
    bool is_delta = false;
    bool completes_text = false;
    bool begins_text = false;  // a new text begins; the one before is complete
    std::string delta;         // next piece of the text
};

}  // namespace providers
