#pragma once

#include "phone/request.h"

// What a phone sends that takes its time: files and speech. There are two at once, of which one speaks.
namespace phone {

net::Answer upload(Computer& computer, const Request& request);
net::Answer transcribe(Computer& computer, const Request& request);
Json warm_up_speech(Computer& computer, const Request& request);

}  // namespace phone
