#pragma once

#include <string>

#include "net/server.h"
#include "platform/desktop.h"

namespace app {

// Serves a file that a command has released for the page (platform::Desktop::show_to_page). 404 for all
// others.
net::Answer serve_shown_file(platform::Desktop& desktop, const net::Incoming& request,
                             const std::string& path);

// HTTP proxy from which the page loads videos, since the window supports them over http only. It forwards
// nothing, and only answers programs of the same user that know the secret in the addresses.
class ShownFiles {
  public:
    explicit ShownFiles(platform::Desktop& desktop);

    std::string proxy() const;  // "http://127.0.0.1:40123"
    // How the addresses begin. The path of the file follows.
    const std::string& address() const { return address_; }

  private:
    const std::string address_;
    net::Server server_;
};

}  // namespace app
