#pragma once

#include "phone/request.h"

namespace phone {

// Returns everything that the phone's start pages show.
net::ServerResponse home(Computer& computer, const Request& request);

}  // namespace phone
