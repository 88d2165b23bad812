#pragma once

#include <filesystem>

#include "net/server.h"

namespace phone {

// Returns the folder for files that phones have sent. Each has its own subfolder until a message takes it.
std::filesystem::path upload_folder(const std::filesystem::path& profile);

// Saves the request's body as a file, and responds with its name and path.
net::ServerResponse handle_phone_upload(const std::filesystem::path& profile,
                                        const net::ServerRequest& request);

}  // namespace phone
