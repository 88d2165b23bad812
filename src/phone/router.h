#pragma once

#include "phone/pages.h"
#include "phone/pairing.h"
#include "phone/request.h"
#include "phone/response_cache.h"

namespace phone {

// Authorizes requests and passes them to their handlers. Unpaired phones can only load the page and pair.
class Router {
  public:
    Router(Computer computer, const Pages& pages, Pairing& pairing)
        : computer_(std::move(computer)), pages_(pages), pairing_(pairing) {}

    net::ServerResponse handle(const net::ServerRequest& request);

  private:
    net::ServerResponse dispatch(const net::ServerRequest& request);
    net::ServerResponse pair(const net::ServerRequest& request);
    bool is_paired(const net::ServerRequest& request);
    net::ServerResponse run(const Route& route, const net::ServerRequest& request);

    Computer computer_;
    const Pages& pages_;
    Pairing& pairing_;
    ResponseCache responses_;
    ResponseCache pairing_responses_;  // for pairing; separate, because unpaired phones use it too
};

}  // namespace phone
