#pragma once

#include <functional>

#include "promotion/networks/requests.h"

// How the latest posts of a Page or an Instagram account did, whoever posted them.
namespace networks {

struct LatestPosts {
    const char* network;  // "Facebook"
    const char* label;
    const char* account;  // the credential that names it
    const char* list;     // where its posts are listed
    const char* fields;   // of each
    const char* notice;   // when figures are kept from us
};

struct Asked {
    Json item;                          // what the list says of a post
    const char* figures;                // what is asked about it alone
    const char* only_figure = nullptr;  // what that is called here; null: as the network calls each
};

Json read_latest(const Json& channel, const LatestPosts& latest,
                 const std::function<Asked(const Json& post)>& read);

std::int64_t time_of(const Json& post, const char* member);  // 0 when there is none
std::string beginning_of(const Json& post, const char* member);

}  // namespace networks
