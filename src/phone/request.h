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

// What the requests of phones work with: this computer and the person's open workspace.
struct Computer {
    store::Profile& profile;
    runs::Queue& queue;
    speech::Engine& speech;
    FrontEnd front_end;
};

// A request of a paired phone.
struct Request {
    const net::Incoming& incoming;
    Json body;  // null where none came, or something else than JSON

    std::string parameter(std::string_view name) const;  // of its address; empty when missing
    std::string name() const;                            // the same when the phone asks again; may be empty
    std::string new_id() const;                          // the name, where it can be the id of a new record
};

// What it works with says how it runs: with the connection while the workspace is locked; with the computer
// it locks for itself, for as long as it has to. What gives an answer of its own reads the body itself, too;
// the other two get it whole, and what they give is sent as JSON. A Failure is the sentence that the phone
// shows.
using Run = std::variant<Json (*)(store::Connection& db, const Request& request),
                         Json (*)(Computer& computer, const Request& request),
                         net::Answer (*)(Computer& computer, const Request& request)>;

struct Route {
    std::string_view method;
    std::string_view path;  // exactly, byte for byte
    Run run;
};

// All that a paired phone can ask for.
const std::vector<Route>& routes();

net::Answer json(std::string text);  // that is written already
net::Answer json(const Json& value, int status = 200);
net::Answer decline(std::string_view sentence, int status = 400);

}  // namespace phone
