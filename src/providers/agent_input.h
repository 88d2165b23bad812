#pragma once

#include "providers/agent_run.h"

namespace providers {

// What an agent program reads first, and how.
struct AgentInput {
    std::string text;
    bool is_stream = false;               // a line of JSON for each message, as the program writes them too
    std::vector<std::string> pictures;    // for programs that take them as files
    std::filesystem::path system_prompt;  // a file with the part that stays the same; empty: none
};

// Adds to a request that is tried again what the person wrote meanwhile, and what was done before.
void add_what_came_since(Json& messages, const Json& task);

// Puts the approved messages and this run's additions together. Notes in the session what it will know.
AgentInput prepare_input(AgentRun& agent, const std::string& additions);

// A picture inside a message. Fails with "Unsupported image" or "Cannot read an attached image".
struct EncodedPicture {
    std::string_view type;
    std::string data;
};
EncodedPicture encode_picture(const std::string& path);

// A text for Claude Code, which would put files in the place of "@path" and carry out "/command", whoever
// wrote that. It looks into the last part of a message only: there is neither.
Json in_harmless_parts(std::string_view text);

// One message in that form, with pictures.
std::string message_line(std::string_view text, const std::vector<std::string>& pictures = {});

}  // namespace providers
