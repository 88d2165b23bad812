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
    const net::Incoming& incoming;
    Json body;  // null if there is none, or if it is not JSON

    std::string parameter(std::string_view name) const;  // of the query; empty if missing
    std::string name() const;                            // request id, same for repetitions; may be empty
    std::string new_id() const;                          // name() if usable as a record's id, otherwise empty
};

// The handler of a request. Its parameters and result tell how it runs. With a Connection, it runs while the
// workspace is locked; with a Computer, it locks the workspace itself, for as long as necessary. If it
// returns an Answer, it also reads the body itself; the other two get the whole body, and their result is
// sent as JSON. The message of a Failure is shown on the phone.
using Run = std::variant<Json (*)(store::Connection& db, const Request& request),
                         Json (*)(Computer& computer, const Request& request),
                         net::Answer (*)(Computer& computer, const Request& request)>;

struct Route {
    std::string_view method;
    std::string_view path;  // compared byte for byte, without decoding
    Run run;
};

// All requests that a paired phone can send.
const std::vector<Route>& routes();

net::Answer json(std::string text);  // `text` is already JSON
net::Answer json(const Json& value, int status = 200);
net::Answer decline(std::string_view sentence, int status = 400);

}  // namespace phone
