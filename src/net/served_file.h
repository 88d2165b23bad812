#pragma once

#include "base/files.h"
#include "net/server.h"

namespace net {

// Responds with the file, or with the range that the request asks for, as video players do. The file is read
// while it is sent.
ServerResponse serve_file(const ServerRequest& request, std::string_view type, base::Descriptor file);

}  // namespace net
