#pragma once

#include <functional>
#include <memory>

#include "browser/devtools.h"
#include "net/server.h"

namespace browser {

// Gives the tool that an agent's program starts access to the agent's browser, through a local port for
// programs of this user only. Each connection has its own sessions.
class DevToolsServer {
  public:
    // Returns the running browser, and starts it for the first client.
    using OpenBrowser = std::function<std::shared_ptr<DevTools>()>;
    explicit DevToolsServer(OpenBrowser open);

    int port() const { return server_.port(); }

  private:
    net::ServerResponse serve_version(const net::ServerRequest& request) const;
    net::ServerResponse serve_client(const net::ServerRequest& request) const;
    bool is_from_program(const net::ServerRequest& request) const;

    const OpenBrowser open_;
    const std::string path_;  // random; clients get it from serve_version()
    net::Server server_;
};

}  // namespace browser
