#pragma once

#include "base/files.h"
#include "net/server.h"

namespace net {

// The open file, or the part of it that the request asks for: players jump about in videos. It is read while
// it is sent.
Answer serve_file(const Incoming& request, std::string_view type, base::Descriptor file);

}  // namespace net
