#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/json.h"

// What the person sees of an agent's work, whichever program does it: a task's `activity`.
namespace providers {

inline constexpr std::size_t most_activity = 300;  // steps that are kept of a run, the first ones

Json activity(std::string_view kind, std::string text);

// The same with the id of the call behind it, by which its outcome is found.
Json of_call(Json step, std::string_view call);

// What is known of a run's steps: the first ones and the last ones.
Json known_steps(const Json& task);

// The program asks its service once more, for this time out of so many.
Json another_try(std::string_view reason, std::int64_t number, std::int64_t most);

// What a tool answered: a text, or a list of parts.
std::string printed_text(const Json& content);

// Something that it says; nothing for an empty text.
std::optional<Json> remark(std::string_view text);

// One member of a tool's input on one line.
std::string preview(const Json& input, const char* member, std::size_t most);

// The use of a tool server's tool. A program that it runs is shown as a command.
Json show_server_tool(const std::string& server, const std::string& tool, const Json& input);

}  // namespace providers
