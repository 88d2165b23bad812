#pragma once

#include "phone/request.h"

// Requests that take long: file uploads and dictation. At most two run at once, only one of them a dictation.
namespace phone {

net::ServerResponse upload(Computer& computer, const Request& request);
net::ServerResponse transcribe(Computer& computer, const Request& request);
Json warm_up_speech(Computer& computer, const Request& request);

}  // namespace phone
