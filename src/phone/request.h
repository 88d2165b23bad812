#pragma once

#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "net/server.h"
#include "phone/front_end.h"
#include "runs/queue.h"
#include "speech/engine.h"
#include "store/profile.h"

namespace phone {

// The parts of the app that handlers of phone requests use.
struct Computer {
    store::Profile& profile;
    runs::Queue& queue;
    speech::Engine& speech;
    FrontEnd front_end;
};

// A request of a paired phone.
struct Request {
    const net::ServerRequest& incoming;
    Json body;  // null if there is none, or if it is not JSON

    std::string parameter(std::string_view name) const;  // of the query; empty if missing
    std::string id() const;                              // request id, same for repetitions; may be empty
    std::string record_id() const;                       // id() if usable as a record's id, otherwise empty
};

// The handler of a request. Its parameters and result tell how it runs. With a Connection, it runs while the
// workspace is locked; with a Computer, it locks the workspace itself, for as long as necessary. If it
// returns a ServerResponse, it also reads the body itself; the other two get the whole body, and their result
// is sent as JSON. The message of a Failure is shown on the phone.
using Handler = std::variant<Json (*)(store::Connection& db, const Request& request),
                             Json (*)(Computer& computer, const Request& request),
                             net::ServerResponse (*)(Computer& computer, const Request& request)>;

struct Route {
    std::string_view method;
    std::string_view path;  // compared byte for byte, without decoding
    Handler handler;
};

// All requests that a paired phone can send.
const std::vector<Route>& routes();

net::ServerResponse json_response(std::string text);  // `text` is already JSON
net::ServerResponse json_response(const Json& value, int status = 200);
net::ServerResponse error_response(std::string_view message, int status = 400);

}  // namespace phone
