#pragma once

#include <filesystem>
#include <stop_token>
#include <string>

#include "net/http.h"

// Downloads from the public web for boards. None of these functions locks the workspace.
namespace vision {

// Returns a request that only reaches public addresses and times out after 20 seconds.
net::Request web_request(std::string address, std::size_t max_bytes);

struct Download {
    std::string bytes;
    std::string content_type;
    std::string url;  // after redirects
};

// Downloads at most `max_bytes`. Fails with a message that tells the reason.
Download fetch_board_download(const std::string& address, std::size_t max_bytes,
                              const std::stop_token& stop = {});

// Downloads a picture and stores it with store_board_picture(). Returns its name.
std::string fetch_board_picture(const std::filesystem::path& profile, std::string_view address,
                                const std::stop_token& stop = {});

}  // namespace vision
