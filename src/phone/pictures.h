#pragma once

#include "phone/request.h"

// What a phone sees beside texts.
namespace phone {

net::Answer agent_picture(Computer& computer, const Request& request);  // the one it was given as a file
net::Answer project_icon(Computer& computer, const Request& request);
net::Answer image(Computer& computer, const Request& request);  // of a run, or of a post that waits

}  // namespace phone
