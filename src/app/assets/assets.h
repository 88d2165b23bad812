#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

// The files of the front end, which are embedded in the program.
namespace assets {

// Origin of the app's own pages. Only they may call commands.
inline constexpr std::string_view origin = "tavrel://app";

struct Response {
    int status = 200;
    std::string type;    // Content-Type
    std::string policy;  // Content-Security-Policy, only set for HTML pages
    std::string body;
    bool may_change = false;  // the content can change, so it must not be cached
};

// Answers a request for a path of the app's own pages, such as "/settings?x#y". A path without a file returns
// the start page, which handles the path itself.
Response serve(std::string_view path);

// Returns a file, decompressed, by its key such as "/index.html". nullopt if there is none.
std::optional<std::string> find(std::string_view key);

std::vector<std::string_view> keys();

}  // namespace assets
