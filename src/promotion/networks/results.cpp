#include "promotion/networks/results.h"

#include <algorithm>

#include "base/text.h"
#include "base/time.h"

namespace networks {

namespace {

Json first_value(const Json& figure) {
    const Json& values = base::array(figure, "values");
    return values.empty() ? Json() : base::member(values[0], "value");
}

void add_figures(const Json& reply, const char* only_figure, Json& item) {
    const Json& figures = base::array(reply, "data");
    if (only_figure) {
        item[only_figure] = figures.empty() ? Json() : first_value(figures[0]);
        return;
    }
    for (const Json& figure : figures)
        if (const auto name = base::optional_text(figure, "name")) item[*name] = first_value(figure);
}

// Adds the figures of a post to `item`. Returns false if the network denies access to them. Connection
// failures are ignored, so that the other posts are still queried.
bool ask_for_figures(const Json& channel, std::string_view post, const Asked& asked, Json& item) {
    try {
        const net::Response response = net::send(publishing::request_to(
            address("facebook", '/' + net::percent_encode(post) + "/insights",
                    {{"metric", asked.figures}, {"access_token", key(channel, "pageToken")}})));
        if (!response.is_success()) return false;
        add_figures(base::read_json(response.body).value_or(Json()), asked.only_figure, item);
    } catch (const net::HttpFailure&) {
        // The item keeps the data from the list.
    }
    return true;
}

}  // namespace

Json read_latest(const Json& channel, const LatestPosts& latest,
                 const std::function<Asked(const Json& post)>& read) {
    const Json list =
        ask(publishing::request_to(address(
                "facebook", '/' + key(channel, latest.account) + latest.list,
                {{"fields", latest.fields}, {"limit", "30"}, {"access_token", key(channel, "pageToken")}})),
            {latest.network, latest.label});
    Json items = Json::array();
    const char* notice = "";
    for (const Json& post : base::array(list, "data")) {
        const Asked asked = read(post);
        Json& item = items.emplace_back(asked.item);
        item["id"] = base::member(post, "id");
        if (!ask_for_figures(channel, base::text(post, "id"), asked, item)) notice = latest.notice;
    }
    return {{"channel", base::member(channel, "name")},
            {"platform", base::member(channel, "platform")},
            {"items", std::move(items)},
            {"notice", notice}};
}

std::int64_t time_of(const Json& post, const char* member) {
    std::string text{base::text(post, member)};
    // Meta writes "+0000" instead of "+00:00".
    if (text.size() > 5 && (text[text.size() - 5] == '+' || text[text.size() - 5] == '-'))
        text.insert(text.size() - 2, ":");
    return std::max<std::int64_t>(0, base::read_date_time(text).value_or(0));
}

std::string beginning_of(const Json& post, const char* member) {
    return std::string{base::first_characters(base::text(post, member), 120)};
}

}  // namespace networks
