#pragma once

#include "phone/request.h"

namespace phone {

net::ServerResponse agent_picture(Computer& computer, const Request& request);  // only an uploaded avatar
net::ServerResponse project_icon(Computer& computer, const Request& request);
net::ServerResponse image(Computer& computer, const Request& request);  // of a run, or of a waiting post

}  // namespace phone
