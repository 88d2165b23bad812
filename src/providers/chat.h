#pragma once

#include "providers/turn.h"

// Answers of services that only talk: the approved messages go out, the answer comes back in pieces.
namespace providers {

Turn chat_with_ollama(Run& run, const Json& account);   // on this computer
Turn chat_with_service(Run& run, const Json& account);  // with the OpenAI chat format

}  // namespace providers
