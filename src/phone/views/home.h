#pragma once

#include "phone/request.h"

namespace phone {

// All that the phone's first pages show.
net::Answer home(Computer& computer, const Request& request);

}  // namespace phone
