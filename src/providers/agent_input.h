#pragma once

#include "providers/agent_run.h"

namespace providers {

// Initial input of an agent program.
struct AgentInput {
    std::string text;
    bool is_stream = false;               // one JSON message per line, like the program's output
    std::vector<std::string> pictures;    // paths of attached pictures
    std::filesystem::path system_prompt;  // file with the constant part of the prompt; empty if none
};

// Adds to a repeated request what the user has written meanwhile and what the earlier attempts have done.
void add_retry_context(Json& messages, const Json& task);

// Combines the approved messages with this run's additions. Updates the session's record of the context that
// it has received.
AgentInput prepare_input(AgentRun& agent, const std::string& additions);

// Base64 data of a picture in a message. encode_picture() fails with "Unsupported image" or "Cannot read an
// attached image".
struct EncodedPicture {
    std::string_view type;
    std::string data;
};
EncodedPicture encode_picture(const std::string& path);

// Splits a text for Claude Code into parts, so that it neither replaces "@path" by the file's content
// nor executes "/command". Claude Code looks for them only in the last part of a message, which contains
// neither.
Json literal_text_parts(std::string_view text);

// Returns a message with this text and the pictures as one line of JSON. The text is split by
// literal_text_parts().
std::string message_line(std::string_view text, const std::vector<std::string>& pictures = {});

}  // namespace providers
