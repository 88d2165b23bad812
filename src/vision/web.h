#pragma once

#include <filesystem>
#include <stop_token>
#include <string>

#include "net/http.h"

// What boards get from the public web. Nothing here holds the workspace's lock.
namespace vision {

// Only to public addresses, and for at most 20 seconds.
net::Request web_request(std::string address, std::size_t most_bytes);

struct Download {
    std::string bytes;
    std::string content_type;
    std::string address;  // after redirects
};

// Of at most so many bytes. Fails with the sentence that says why there is none.
Download fetch_board_download(const std::string& address, std::size_t most_bytes,
                              const std::stop_token& stop = {});

// A picture of the web, kept as store_board_picture() does.
std::string fetch_board_picture(const std::filesystem::path& profile, std::string_view address,
                                const std::stop_token& stop = {});

}  // namespace vision
