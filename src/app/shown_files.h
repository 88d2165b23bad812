#pragma once

#include <string>

#include "net/server.h"
#include "platform/desktop.h"

namespace app {

// A file that the page may load because a command has shown it (platform::Desktop::show_to_page); 404 for any
// other.
net::Answer serve_shown_file(platform::Desktop& desktop, const net::Incoming& request,
                             const std::string& path);

// The window takes videos over http only, so its page asks this proxy for them. It passes nothing on, and
// answers only whoever knows the word in the addresses, from a program of the same user.
class ShownFiles {
  public:
    explicit ShownFiles(platform::Desktop& desktop);

    std::string proxy() const;  // "http://127.0.0.1:40123"
    const std::string& address() const {
        return address_;
    }  // what the addresses begin with; the path follows

  private:
    const std::string address_;
    net::Server server_;
};

}  // namespace app
