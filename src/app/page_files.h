#pragma once

#include <string>

#include "net/server.h"
#include "platform/desktop.h"

namespace app {

// Serves a file that a command has released for the page (platform::Desktop::allow_for_page). 404 for all
// others.
net::ServerResponse serve_page_file(platform::Desktop& desktop, const net::ServerRequest& request,
                                    const std::string& path);

// HTTP proxy from which the page loads videos, since the window supports them over http only. It forwards
// nothing, and only answers programs of the same user that know the secret in the addresses.
class PageFileProxy {
  public:
    explicit PageFileProxy(platform::Desktop& desktop);

    std::string proxy_url() const;  // "http://127.0.0.1:40123"
    // Beginning of the addresses of all files, followed by the path of the file.
    const std::string& url_prefix() const { return url_prefix_; }

  private:
    const std::string url_prefix_;
    net::Server server_;
};

}  // namespace app
