#include "knowledge/feeds/trading.h"

#include "base/failure.h"
#include "base/ids.h"
#include "base/text.h"
#include "knowledge/feeds/service_cache.h"
#include "net/url.h"

namespace feeds {

namespace {

constexpr const char* key_prefix = "zelbot:";

Json fetch_summary(const std::string& url, const std::string& token) {
    const net::Response response =
        query_service(url + "/api/zelbot", "Zelmail is unreachable", {{"Authorization", "Bearer " + token}});
    if (!response.is_success()) throw Failure{"Zelmail answered " + std::to_string(response.status)};
    const Json answer = parse_response(response);
    const std::string_view date = base::text(answer, "date");
    if (date.size() != 10) throw Failure{"Invalid ZelBot summary"};
    Json summary{{"date", date}};
    for (const char* const name :
         {"netPnlUsd", "feesUsd", "fundingUsd", "trades", "equityUsd", "generatedAt"}) {
        const Json& value = base::member(answer, name);
        summary[name] = value.is_number() ? Json(value.get<double>()) : Json();
    }
    return summary;
}

}  // namespace

Json trading_summary(const store::Record& link) {
    std::string url{link ? base::trim(base::text(*link, "url")) : ""};
    const std::string token{link ? base::text(*link, "token") : ""};
    if (url.empty() || token.empty()) return {{"error", "not-configured"}};
    while (url.ends_with('/'))
        url.pop_back();
    const std::string key = key_prefix + base::sha256_hex(url + '\0' + token);
    return cached_response(key, std::chrono::seconds{60}, [&] { return fetch_summary(url, token); });
}

void check_trading_link(const Json& link) {
    const std::string_view url = base::text(link, "url");
    if (!net::parse_url(url)) throw Failure{"Enter the Zelmail address, e.g. https://zelmail.example"};
    if (!net::may_receive_key(url)) throw Failure{"The Zelmail address must start with https://"};
    const std::string_view token = base::text(link, "token");
    if (token.size() < 8 || token.size() > 500) throw Failure{"Enter the ZelBot read token"};
    clear_cached_responses(key_prefix);
}

}  // namespace feeds
