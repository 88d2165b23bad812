#include "knowledge/feeds/prices.h"

#include <cmath>

#include "base/failure.h"
#include "knowledge/feeds/service_cache.h"
#include "knowledge/feeds/stocks.h"
#include "net/hosts.h"

namespace feeds {

namespace {

constexpr const char* prices_unavailable = "Price service unavailable";

Json finite_or_null(std::optional<double> value) {
    return value && std::isfinite(*value) ? Json(*value) : Json();
}

Json price_to_json(const Asset& asset, std::optional<double> price, std::optional<double> change) {
    return {{"symbol", asset.symbol},
            {"price", finite_or_null(price)},
            {"changePercent", finite_or_null(change)}};
}

std::optional<double> number(const Json& object, const char* member) {
    const Json& value = base::member(object, member);
    return value.is_number() ? std::optional{value.get<double>()} : std::nullopt;
}

// Requests all coins at once.
Json fetch_coins(const std::vector<Asset>& assets) {
    std::string ids;
    for (const Asset& asset : assets)
        ids += (ids.empty() ? "" : ",") + asset.id;
    const Json answer = parse_response(query_service(std::string{net::service_origin("coingecko")} +
                                                         "/api/v3/simple/price?ids=" + ids +
                                                         "&vs_currencies=usd&include_24hr_change=true",
                                                     prices_unavailable));
    Json coins = Json::array();
    for (const Asset& asset : assets) {
        const Json& coin = base::member(answer, asset.id);
        coins.push_back(price_to_json(asset, number(coin, "usd"), number(coin, "usd_24h_change")));
    }
    return {{"coins", std::move(coins)}};
}

Json fetch_stocks(const std::vector<Asset>& assets) {
    Json stocks = Json::array();
    bool has_price = false;
    for (const Asset& asset : assets) {
        const std::optional<Quote> quote = stock_quote(asset.id);
        stocks.push_back(quote ? price_to_json(asset, quote->price, quote->change)
                               : price_to_json(asset, {}, {}));
        has_price |= !stocks.back()["price"].is_null();
    }
    if (!has_price) throw Failure{prices_unavailable};
    return {{"coins", std::move(stocks)}};
}

std::string cache_key(const std::string& kind, const std::vector<Asset>& assets) {
    Json list = Json::array();
    for (const auto& [id, symbol] : assets)
        list.push_back({id, symbol});
    return kind + ":" + base::serialize_json(list);
}

}  // namespace

Json prices(const std::string& kind, const std::vector<Asset>& assets) {
    using std::chrono::seconds;
    const std::string key = cache_key(kind, assets);
    if (kind == "crypto" && !assets.empty())
        return cached_response(key, seconds{60}, [&] { return fetch_coins(assets); });
    if (kind == "stocks" && !assets.empty())
        return cached_response(key, seconds{120}, [&] { return fetch_stocks(assets); });
    return {{"coins", Json::array()}};
}

}  // namespace feeds
