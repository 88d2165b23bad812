#pragma once

#include <filesystem>

#include "net/server.h"

namespace phone {

// Where files lie that phones have sent, each in a folder of its own, until a message takes them along.
std::filesystem::path upload_folder(const std::filesystem::path& profile);

// Keeps the file that is the request's body. The answer tells its name and path.
net::Answer handle_phone_upload(const std::filesystem::path& profile, const net::Incoming& request);

}  // namespace phone
