#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

// The front end, built into the program.
namespace assets {

// Where the app's own pages live. Nothing else may call the program.
inline constexpr std::string_view origin = "tavrel://app";

struct Response {
    int status = 200;
    std::string type;    // Content-Type
    std::string policy;  // Content-Security-Policy; empty for all but pages
    std::string body;
    bool changes = false;  // it is another one the next time: nobody may keep it
};

// Answers a request for a path of the app's own pages, "/settings?x#y". A path that names no file gets the
// start page, which finds its way by itself.
Response serve(std::string_view path);

// One file by its key ("/index.html"), unpacked.
std::optional<std::string> find(std::string_view key);

std::vector<std::string_view> keys();

}  // namespace assets
