#pragma once

#include <functional>
#include <memory>

#include "browser/devtools.h"
#include "net/server.h"

namespace browser {

// Gives the tool that an agent's program starts access to the agent's browser, through a local port for
// programs of this user only. Each connection has its own sessions.
class Gate {
  public:
    // Returns the running browser, and starts it for the first client.
    using Open = std::function<std::shared_ptr<DevTools>()>;
    explicit Gate(Open open);

    int port() const { return server_.port(); }

  private:
    net::Answer tell_address(const net::Incoming& request) const;
    net::Answer let_in(const net::Incoming& request) const;
    bool is_a_program(const net::Incoming& request) const;

    const Open open_;
    const std::string path_;  // random; clients get it from tell_address()
    net::Server server_;
};

}  // namespace browser
