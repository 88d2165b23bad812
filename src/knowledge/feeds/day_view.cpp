#include "knowledge/feeds/day_view.h"

#include <algorithm>
#include <cstdlib>
#include <future>
#include <unicode/locid.h>
#include <unicode/unistr.h>

#include "base/text.h"
#include "base/time.h"
#include "knowledge/feeds/name_day.h"
#include "knowledge/feeds/prices.h"
#include "knowledge/feeds/trading.h"
#include "store/records.h"

namespace feeds {

namespace {

using store::Record;

struct Ticker {
    std::string kind = "none";
    std::vector<Asset> assets;
};

bool is_asset_id(std::string_view id) {
    return !id.empty() && id.size() <= 40 && std::ranges::all_of(id, [](char c) {
        return (c >= '0' && c <= '9') || ((c | 0x20) >= 'a' && (c | 0x20) <= 'z') ||
               std::string_view{"-_.=^"}.find(c) != std::string_view::npos;
    });
}

Ticker parse_ticker(const Json& row) {
    constexpr std::size_t max_assets = 4;
    Ticker ticker{.kind = std::string{base::text(row, "kind", "none")}};
    for (const Json& item : base::array(row, "items")) {
        const std::string_view id = base::trim(base::text(item, "id"));
        if (!is_asset_id(id)) continue;
        const std::string_view symbol =
            base::first_characters(base::trim(base::text(item, "symbol", id)), 12);
        ticker.assets.push_back({std::string{id}, std::string{symbol}});
        if (ticker.assets.size() == max_assets) break;
    }
    return ticker;
}

// Returns the ticker for users who have not chosen one: coins if a trading bot is linked.
Ticker default_ticker(const Record& link) {
    if (!link || base::text(*link, "token").empty()) return {};
    return {.kind = "crypto",
            .assets = {{"bitcoin", "BTC"}, {"dogecoin", "DOGE"}, {"official-trump", "TRUMP"}}};
}

}  // namespace

Json user_name() {
    for (const char* const variable : {"USERNAME", "USER"}) {
        const char* const value = std::getenv(variable);
        const std::string_view name = value ? value : "";
        if (name.empty() || name.size() > 63 || !base::is_utf8(name)) continue;
        std::string_view rest = name;
        bool is_name = true;
        while (!rest.empty())
            is_name &= base::is_letter(base::next_character(rest));
        if (!is_name) continue;
        const std::string_view initial = base::first_characters(name, 1);
        std::string shown;
        icu::UnicodeString::fromUTF8(std::string{initial})
            .toUpper(icu::Locale::getRoot())
            .toUTF8String(shown);
        return shown.append(name.substr(initial.size()));
    }
    return nullptr;
}

Json load_day_view(store::Workspace& workspace, const std::string& country, const std::string& time_zone) {
    const Record link = store::load_record(*workspace.lock(), store::Table::settings, trading_link_id);
    const Record row = store::load_record(*workspace.lock(), store::Table::settings, "ticker");
    const Ticker ticker = row ? parse_ticker(*row) : default_ticker(link);

    auto names = std::async(std::launch::async, name_day, country, time_zone);
    auto trading = std::async(std::launch::async, trading_summary, link);
    Json quotes = prices(ticker.kind, ticker.assets);
    return {{"nameDay", names.get()},
            {"prices", std::move(quotes)},
            {"zelbot", trading.get()},
            {"userName", user_name()},
            {"at", base::now_seconds()}};
}

}  // namespace feeds
