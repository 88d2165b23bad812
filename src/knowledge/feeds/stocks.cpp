#include "knowledge/feeds/stocks.h"

#include <algorithm>

#include "base/failure.h"
#include "base/numbers.h"
#include "base/text.h"
#include "knowledge/feeds/service_cache.h"
#include "net/hosts.h"

namespace feeds {

namespace {

// Returns null if the source gives no answer. The sources reject clients that don't look like a browser.
Json query_source(const char* host, const std::string& path) {
    try {
        const std::string url = net::service_origin(host) + path;
        return parse_response(
            query_service(url, "Price service unavailable", {{"User-Agent", "Mozilla/5.0"}}));
    } catch (const Failure&) {
        return nullptr;
    }
}

std::optional<Quote> chart_quote(const char* host, const std::string& id) {
    const Json answer = query_source(host, "/v8/finance/chart/" + id + "?interval=1d&range=2d");
    const Json& charts = base::array(base::member(answer, "chart"), "result");
    if (charts.empty()) return std::nullopt;
    const Json& facts = base::member(charts[0], "meta");
    const Json& price = base::member(facts, "regularMarketPrice");
    if (!price.is_number()) return std::nullopt;
    Quote quote{.price = price.get<double>()};
    const double before = base::number(facts, "chartPreviousClose");
    if (before > 0) quote.change = (quote.price - before) / before * 100;
    return quote;
}

bool is_nasdaq_symbol(const std::string& id) {
    return std::ranges::all_of(id,
                               [](char c) { return c == '.' || ((c | 0x20) >= 'a' && (c | 0x20) <= 'z'); });
}

std::optional<Quote> nasdaq_quote(const std::string& id) {
    const Json answer = query_source("nasdaq", "/api/quote/" + id + "/info?assetclass=stocks");
    const Json& facts = base::member(base::member(answer, "data"), "primaryData");
    const std::optional<double> price = parse_displayed_number(base::member(facts, "lastSalePrice"));
    if (!price) return std::nullopt;
    return Quote{.price = *price, .change = parse_displayed_number(base::member(facts, "percentageChange"))};
}

}  // namespace

std::optional<Quote> stock_quote(const std::string& id) {
    for (const char* const host : {"yahoo-1", "yahoo-2"}) {
        if (auto quote = chart_quote(host, id)) return quote;
    }
    return is_nasdaq_symbol(id) ? nasdaq_quote(id) : std::nullopt;
}

std::optional<double> parse_displayed_number(const Json& text) {
    if (!text.is_string()) return std::nullopt;
    std::string plain = text.get<std::string>();
    std::erase_if(plain, [](char c) { return std::string_view{"$,%+"}.find(c) != std::string_view::npos; });
    return base::parse_number<double>(base::trim(plain));
}

}  // namespace feeds
