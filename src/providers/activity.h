#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/json.h"

// Steps of an agent's work as the user sees them, in the same form for all agent programs: the entries of a
// task's `activity`.
namespace providers {

inline constexpr std::size_t max_first_steps = 300;  // steps kept from the beginning of a run

Json activity(std::string_view kind, std::string text);

// Adds the id of the tool call to a step, so that the call's outcome can be matched to it.
Json with_call_id(Json step, std::string_view call);

// Returns the steps that are kept of a run: the first and the last ones.
Json stored_steps(const Json& task);

// Returns a step for a repeated request to the service: attempt `number` of `limit`.
Json retry_step(std::string_view reason, std::int64_t number, std::int64_t limit);

// Returns the text of a tool's result, which is a string or a list of parts.
std::string tool_result_text(const Json& content);

// Returns a step with text written by the agent, nullopt if it is blank.
std::optional<Json> text_step(std::string_view text);

// Returns a member of a tool's input as one line of at most `limit` characters.
std::string preview(const Json& input, const char* member, std::size_t limit);

// Returns a step for the use of a tool server's tool. Programs that such a tool runs appear as commands.
Json server_tool_step(const std::string& server, const std::string& tool, const Json& input);

}  // namespace providers
