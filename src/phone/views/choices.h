#pragma once

#include "phone/request.h"

namespace phone {

// Which of the person's accounts can answer in a chat, with which models and how much effort, and what was
// chosen for it.
Json choices(store::Connection& db, const Request& request);

// Saves what the phone chose for a chat, or forgets it.
Json choose(store::Connection& db, const Request& request);

// With what an agent answers in a chat: what was chosen for it, as long as that account is connected, else
// what the agent has of its own.
struct Answering {
    std::string account;  // or "auto"
    std::string model;
    std::string effort;  // empty: the agent's
};
Answering answering_in(store::Connection& db, const Json& agent, std::string_view conversation);

}  // namespace phone
