#pragma once

#include "phone/answered.h"
#include "phone/pages.h"
#include "phone/pairing.h"
#include "phone/request.h"

namespace phone {

// Authorizes requests and passes them to their handlers. Unpaired phones can only load the page and pair.
class Router {
  public:
    Router(Computer computer, const Pages& pages, Pairing& pairing)
        : computer_(std::move(computer)), pages_(pages), pairing_(pairing) {}

    net::Answer answer(const net::Incoming& request);

  private:
    net::Answer find_answer(const net::Incoming& request);
    net::Answer pair(const net::Incoming& request);
    bool is_paired(const net::Incoming& request);
    net::Answer run(const Route& route, const net::Incoming& request);

    Computer computer_;
    const Pages& pages_;
    Pairing& pairing_;
    Answered answered_;
    Answered came_in_;  // for pairing; separate, because unpaired phones use it too
};

}  // namespace phone
