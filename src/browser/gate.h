#pragma once

#include <functional>
#include <memory>

#include "browser/devtools.h"
#include "net/server.h"

namespace browser {

// The way to one agent's browser for the tool that its program starts: a port on this machine, for programs
// of this user only. Each that connects has sessions of its own there.
class Gate {
  public:
    // Gives the running browser, and starts it for the first who comes.
    using Open = std::function<std::shared_ptr<DevTools>()>;
    explicit Gate(Open open);

    int port() const { return server_.port(); }

  private:
    net::Answer tell_address(const net::Incoming& request) const;
    net::Answer let_in(const net::Incoming& request) const;
    bool is_a_program(const net::Incoming& request) const;

    const Open open_;
    const std::string path_;  // known only to who has asked for it
    net::Server server_;
};

}  // namespace browser
