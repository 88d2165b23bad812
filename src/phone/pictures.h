#pragma once

#include "phone/request.h"

// Images for the phone.
namespace phone {

net::Answer agent_picture(Computer& computer, const Request& request);  // only an uploaded avatar
net::Answer project_icon(Computer& computer, const Request& request);
net::Answer image(Computer& computer, const Request& request);  // of a run, or of a waiting post

}  // namespace phone
