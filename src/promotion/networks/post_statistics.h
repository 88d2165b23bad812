#pragma once

#include <functional>

#include "promotion/networks/requests.h"

// Statistics of the latest posts of a Facebook Page or an Instagram account, whoever published them.
namespace networks {

struct PostListQuery {
    const char* network;  // "Facebook"
    const char* label;
    const char* account;  // credential with the account's id
    const char* list;     // path of the list of posts
    const char* fields;   // requested for each post
    const char* notice;   // shown if the network denies access to figures
};

struct MetricsQuery {
    Json item;                            // data from the list
    const char* metrics;                  // requested for this post alone
    const char* single_metric = nullptr;  // name for a single figure; null: the network's names
};

Json read_latest_posts(const Json& channel, const PostListQuery& query,
                       const std::function<MetricsQuery(const Json& post)>& read);

std::int64_t parse_time(const Json& post, const char* member);  // 0 if missing or invalid
std::string excerpt(const Json& post, const char* member);

}  // namespace networks
