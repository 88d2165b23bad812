#pragma once

#include "providers/turn.h"

// Chats with models that get no tools: send the approved messages and stream the answer.
namespace providers {

Turn chat_with_ollama(Run& run, const Json& account);   // on this computer
Turn chat_with_service(Run& run, const Json& account);  // with the OpenAI chat format

}  // namespace providers
