#pragma once

#include <functional>
#include <stop_token>

#include "base/json.h"
#include "net/server.h"

namespace phone {

// What answers phones, whatever way they come. Null while phone access is switched off.
using Answering = std::function<std::optional<net::Answer>(const net::Incoming& request)>;

// Carries out a request that came through the relay. Gives {id, s, ty, b} as text: the status, the type and
// the body.
std::string answer_relayed_request(const Answering& answering, const Json& request,
                                   const std::stop_token& stop);

}  // namespace phone
