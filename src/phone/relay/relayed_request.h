#pragma once

#include <functional>
#include <stop_token>

#include "base/json.h"
#include "net/server.h"

namespace phone {

// Responds to requests of phones, however they arrive. Returns nullopt while phone access is off.
using RequestHandler = std::function<std::optional<net::ServerResponse>(const net::ServerRequest& request)>;

// Carries out a request from the relay. Returns {id, s, ty, b} as text: status, content type and body.
std::string answer_relayed_request(const RequestHandler& handler, const Json& request,
                                   const std::stop_token& stop);

}  // namespace phone
