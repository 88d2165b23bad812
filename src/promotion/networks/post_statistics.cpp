#include "promotion/networks/post_statistics.h"

#include <algorithm>

#include "base/text.h"
#include "base/time.h"

namespace networks {

namespace {

Json first_value(const Json& metric) {
    const Json& values = base::array(metric, "values");
    return values.empty() ? Json() : base::member(values[0], "value");
}

void add_metrics(const Json& reply, const char* single_metric, Json& item) {
    const Json& metrics = base::array(reply, "data");
    if (single_metric) {
        item[single_metric] = metrics.empty() ? Json() : first_value(metrics[0]);
        return;
    }
    for (const Json& metric : metrics)
        if (const auto name = base::optional_text(metric, "name")) item[*name] = first_value(metric);
}

// Adds the figures of a post to `item`. Returns false if the network denies access to them. Connection
// failures are ignored, so that the other posts are still queried.
bool fetch_metrics(const Json& channel, std::string_view post, const MetricsQuery& metrics_query,
                   Json& item) {
    try {
        const net::Response response = net::send(publishing::create_request(service_url(
            "facebook", '/' + net::percent_encode(post) + "/insights",
            {{"metric", metrics_query.metrics}, {"access_token", credential(channel, "pageToken")}})));
        if (!response.is_success()) return false;
        add_metrics(base::parse_json(response.body).value_or(Json()), metrics_query.single_metric, item);
    } catch (const net::HttpFailure&) {
        // The item keeps the data from the list.
    }
    return true;
}

}  // namespace

Json read_latest_posts(const Json& channel, const PostListQuery& query,
                       const std::function<MetricsQuery(const Json& post)>& read) {
    const Json list = call_api(
        publishing::create_request(service_url(
            "facebook", '/' + credential(channel, query.account) + query.list,
            {{"fields", query.fields}, {"limit", "30"}, {"access_token", credential(channel, "pageToken")}})),
        {query.network, query.label});
    Json items = Json::array();
    const char* notice = "";
    for (const Json& post : base::array(list, "data")) {
        const MetricsQuery metrics_query = read(post);
        Json& item = items.emplace_back(metrics_query.item);
        item["id"] = base::member(post, "id");
        if (!fetch_metrics(channel, base::text(post, "id"), metrics_query, item)) notice = query.notice;
    }
    return {{"channel", base::member(channel, "name")},
            {"platform", base::member(channel, "platform")},
            {"items", std::move(items)},
            {"notice", notice}};
}

std::int64_t parse_time(const Json& post, const char* member) {
    std::string text{base::text(post, member)};
    // Meta writes "+0000" instead of "+00:00".
    if (text.size() > 5 && (text[text.size() - 5] == '+' || text[text.size() - 5] == '-'))
        text.insert(text.size() - 2, ":");
    return std::max<std::int64_t>(0, base::parse_date_time(text).value_or(0));
}

std::string excerpt(const Json& post, const char* member) {
    return std::string{base::first_characters(base::text(post, member), 120)};
}

}  // namespace networks
