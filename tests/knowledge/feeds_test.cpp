#include "app/settings_rows.h"
#include "base/time.h"
#include "chat/record_checks.h"
#include "knowledge/feeds/day_view.h"
#include "knowledge/feeds/name_day.h"
#include "knowledge/feeds/prices.h"
#include "knowledge/feeds/service_cache.h"
#include "knowledge/feeds/stocks.h"
#include "knowledge/feeds/trading.h"
#include "net/hosts.h"
#include "standins/redirects.h"
#include "standins/service.h"
#include "store/failure_of.h"
#include "store/records.h"
#include "store/test_workspace.h"

using namespace testing;

namespace {

constexpr const char* zone = "Europe/Prague";
constexpr const char* names_path = "/api/V2/today";
constexpr const char* coins_path = "/api/v3/simple/price";
constexpr const char* closed_port = "http://127.0.0.1:9";

class Feeds : public Test {
  protected:
    Feeds() {
        feeds::clear_cached_responses("");
        for (const char* const host : {"name-day", "coingecko", "yahoo-1", "yahoo-2", "nasdaq"})
            standins::redirect(net::service_origin(host), service.address());
        standins::redirect("https://mail.example", service.address());
    }
    void set_names(const Json& names) { service.on(names_path, {{"data", names}}); }
    std::vector<std::string> requested_paths() const {
        std::vector<std::string> paths;
        for (const net::ServerRequest& request : service.requests())
            paths.push_back(request.path);
        return paths;
    }
    static Json line(const char* symbol, const Json& price, const Json& change) {
        return {{"symbol", symbol}, {"price", price}, {"changePercent", change}};
    }

    standins::Service service;
    base::TestClock clock{1'800'000'000};
};

TEST_F(Feeds, ReturnTheNameDay) {
    set_names({{"cz", " Čestmír "}, {"sk", "Severín"}});
    EXPECT_EQ(feeds::name_day("cz", zone),
              (Json{{"names", "Čestmír"}, {"holiday", false}, {"country", "cz"}}));
    EXPECT_EQ(feeds::name_day("sk", zone)["names"], "Severín");
    EXPECT_EQ(feeds::name_day("pl", zone), (Json{{"error", "none"}}));
    for (const auto& [country, place] : {std::pair{"CZ", zone}, {"off", zone}, {"cz", "a b"}, {"cz", ""}})
        EXPECT_EQ(feeds::name_day(country, place), (Json{{"error", "off"}}));
    ASSERT_EQ(service.requests().size(), 1);
    EXPECT_EQ(service.requests()[0].query, "country=cz&timezone=Europe%2FPrague");

    const std::pair<const char*, bool> entries[] = {
        {"Den matek", true}, {"Státní svátek", true}, {"Nový rok a ještě něco", true}, {"Adam, Eva", false}};
    for (const auto& [entry, is_holiday] : entries) {
        clock.advance(300);
        set_names({{"cz", entry}});
        EXPECT_EQ(feeds::name_day("cz", zone)["holiday"], is_holiday) << entry;
    }
}

TEST_F(Feeds, ReturnCachedDataIfTheServiceFails) {
    EXPECT_EQ(feeds::name_day("cz", zone), (Json{{"error", "none"}}));
    set_names({{"cz", "Čestmír"}});
    EXPECT_FALSE(feeds::name_day("cz", zone).contains("stale"));
    clock.advance(600);
    for (const char* const answer : {"<p>", "[[["}) {
        service.on(names_path, {net::make_response("text/html", answer)});
        const Json day = feeds::name_day("cz", zone);
        EXPECT_EQ(day["names"], "Čestmír");
        EXPECT_EQ(day["stale"], true);
    }
    clock.advance(86'400);
    EXPECT_EQ(feeds::name_day("cz", zone), (Json{{"error", "none"}}));  // the cached name was for yesterday
    set_names({{"cz", "Zdislav"}});
    EXPECT_FALSE(feeds::name_day("cz", zone).contains("stale"));
}

TEST_F(Feeds, RequestAllCoinsAtOnce) {
    service.on(coins_path,
               {{"bitcoin", {{"usd", 98240}, {"usd_24h_change", 1.25}}}, {"dogecoin", {{"usd", "2"}}}});
    const std::vector<feeds::Asset> coins = {{"bitcoin", "BTC"}, {"dogecoin", "DOGE"}, {"BTC", "?"}};
    const Json expected{
        {"coins", {line("BTC", 98240.0, 1.25), line("DOGE", nullptr, nullptr), line("?", nullptr, nullptr)}}};
    EXPECT_EQ(feeds::prices("crypto", coins), expected);
    EXPECT_EQ(feeds::prices("crypto", coins), expected);
    ASSERT_EQ(service.requests().size(), 1);
    EXPECT_EQ(service.requests()[0].parameter("ids"), "bitcoin,dogecoin,BTC");
    for (const char* const kind : {"none", "Crypto"})
        EXPECT_EQ(feeds::prices(kind, coins), (Json{{"coins", Json::array()}}));
    EXPECT_EQ(service.requests().size(), 1);
}

TEST_F(Feeds, FallBackToOtherExchanges) {
    const auto chart = [](double price, const Json& before) {
        return Json{
            {"chart",
             {{"result", {{{"meta", {{"regularMarketPrice", price}, {"chartPreviousClose", before}}}}}}}}};
    };
    const net::ServerResponse too_many_requests = net::make_response("text/plain", "Too Many Requests", 429);
    service.on("/v8/finance/chart/BTC-USD", {{too_many_requests, standins::Service::json(chart(150, 120))}});
    service.on("/v8/finance/chart/AAPL", {too_many_requests});
    service.on("/api/quote/AAPL/info",
               {{"data", {{"primaryData", {{"lastSalePrice", "$1,243.10"}, {"percentageChange", "UNCH"}}}}}});
    service.on("/v8/finance/chart/^GSPC", {too_many_requests});
    const std::vector<feeds::Asset> shares = {{"BTC-USD", "Bitcoin"}, {"AAPL", "AAPL"}, {"^GSPC", "S&P"}};
    const Json expected{
        {"coins",
         {line("Bitcoin", 150.0, 25.0), line("AAPL", 1243.1, nullptr), line("S&P", nullptr, nullptr)}}};
    EXPECT_EQ(feeds::prices("stocks", shares), expected);
    EXPECT_EQ(requested_paths().size(), 2 + 3 + 2);

    clock.advance(120);
    service.on("/v8/finance/chart/BTC-USD", {too_many_requests});
    service.on("/api/quote/AAPL/info", {{"data", nullptr}});
    Json stale = expected;
    stale["stale"] = true;
    EXPECT_EQ(feeds::prices("stocks", shares), stale);
    EXPECT_EQ(feeds::prices("stocks", {{"AAPL", "AAPL"}}), (Json{{"error", "Price service unavailable"}}));
}

TEST_F(Feeds, ParseFormattedNumbers) {
    const std::pair<Json, std::optional<double>> cases[] = {
        {"$1,234.50", 1234.5}, {"-0.52%", -0.52}, {"+1.23%", 1.23}, {" 12 ", 12},
        {"UNCH", {}},          {"", {}},          {12, {}}};
    for (const auto& [text, number] : cases)
        EXPECT_EQ(feeds::parse_displayed_number(text), number) << text;
}

class Trading : public Feeds {
  protected:
    Trading() { app::set_settings_rows(); }
    void save(const Json& members) {
        Json link{{"id", "zelmail-link"}};
        link.update(members);
        chat::save_checked_record(*test.lock(), {{"kind", "settings"}, {"value", link}});
    }
    store::Record link() { return store::load_record(*test.lock(), store::Table::settings, "zelmail-link"); }
    TestWorkspace test;
};

TEST_F(Trading, ReturnsTheSummaryOfTheLinkedBot) {
    EXPECT_EQ(feeds::trading_summary(nullptr), (Json{{"error", "not-configured"}}));
    save({{"url", "https://mail.example//"}, {"token", "read-token"}});
    service.on("/api/zelbot", {{"date", "2026-03-09"}, {"netPnlUsd", -3}, {"feesUsd", "1.5"}, {"secret", 1}});
    const Json summary = feeds::trading_summary(link());
    EXPECT_EQ(summary["netPnlUsd"], -3.0);
    EXPECT_EQ(summary["feesUsd"], nullptr);
    EXPECT_EQ(summary.size(), 7);
    EXPECT_EQ(service.requests()[0].header("authorization"), "Bearer read-token");

    save({{"url", "https://mail.example"}, {"token", ""}});  // a changed link isn't answered from the cache
    service.on("/api/zelbot", {net::ServerResponse{.status = 401}});
    EXPECT_EQ(feeds::trading_summary(link()), (Json{{"error", "Zelmail answered 401"}}));
    save({{"enabled", false}});
    EXPECT_EQ((*link())["token"], "");
    EXPECT_EQ(feeds::trading_summary(link()), (Json{{"error", "not-configured"}}));
}

TEST_F(Trading, SendsItsTokenOnlyOverTlsToItsHost) {
    standins::Service other;
    other.on("*", {{"date", "2026-03-09"}});
    standins::redirect("http://mail.example", other.address());
    standins::redirect("https://other.example", other.address());
    const auto redirect_to = [&](const char* target) {
        service.on("/api/zelbot", {net::ServerResponse{.status = 302, .headers = {{"Location", target}}}});
        save({{"url", "https://mail.example"}, {"token", "read-token"}});
        return feeds::trading_summary(link());
    };
    EXPECT_EQ(redirect_to("http://mail.example/api/zelbot"), (Json{{"error", "Zelmail is unreachable"}}));
    EXPECT_EQ(other.requests().size(), 0);
    redirect_to("https://other.example/api/zelbot");
    ASSERT_EQ(other.requests().size(), 1);
    EXPECT_EQ(other.requests()[0].header("authorization"), "");
}

TEST_F(Trading, RequiresASecureUrlAndAToken) {
    const std::pair<Json, const char*> cases[] = {
        {{{"token", "read-token"}}, "Enter the Zelmail address, e.g. https://zelmail.example"},
        {{{"url", "http://mail.example"}}, "The Zelmail address must start with https://"},
        {{{"url", "https://mail.example/?"}}, "The Zelmail address must start with https://"},
        {{{"url", "https://mail.example"}}, "Enter the ZelBot read token"},
    };
    for (const auto& [members, error] : cases)
        EXPECT_EQ(failure_of([&] { save(members); }), error) << members;
}

TEST_F(Trading, IsShownInADayViewWithUnreachableServices) {
    set_names({{"cz", "Čestmír"}});
    for (const char* const host : {"coingecko", "yahoo-1", "yahoo-2", "nasdaq"})
        standins::redirect(net::service_origin(host), closed_port);
    const auto load_day = [&] { return feeds::load_day_view(*test.workspace, "cz", zone); };
    EXPECT_EQ(load_day()["prices"], (Json{{"coins", Json::array()}}));

    save({{"url", "https://mail.example"}, {"token", "read-token"}});
    Json day = load_day();
    EXPECT_EQ(day["nameDay"]["names"], "Čestmír");
    EXPECT_EQ(day["prices"], (Json{{"error", "Price service unavailable"}}));
    EXPECT_EQ(day["zelbot"], (Json{{"error", "Zelmail answered 404"}}));
    EXPECT_EQ(day["at"], base::now_seconds());

    // With a linked robot, three coins are shown until the user chooses others.
    standins::redirect(net::service_origin("coingecko"), service.address());
    service.on(coins_path, Json::object());
    EXPECT_EQ(load_day()["prices"]["coins"].size(), 3);
    const Json items = {5,
                        {{"id", "a b"}},
                        {{"id", " one "}},
                        {{"id", "two"}, {"symbol", "Twelve and more"}},
                        {{"id", "three"}},
                        {{"id", "four"}},
                        {{"id", "five"}}};
    store::save_record(*test.lock(), store::Table::settings,
                       {{"id", "ticker"}, {"kind", "crypto"}, {"items", items}});
    EXPECT_EQ(load_day()["prices"]["coins"],
              Json::array({line("one", nullptr, nullptr), line("Twelve and m", nullptr, nullptr),
                           line("three", nullptr, nullptr), line("four", nullptr, nullptr)}));
}

TEST(UserName, IsNullIfTheLoginIsNoName) {
    const std::tuple<const char*, const char*, Json> cases[] = {{"jana", "x", "Jana"},
                                                                {"čeněk", "x", "Čeněk"},
                                                                {"jana-2", "petr", "Petr"},
                                                                {"root1", "a.b", nullptr}};
    for (const auto& [first, second, name] : cases) {
        ::setenv("USERNAME", first, 1);
        ::setenv("USER", second, 1);
        EXPECT_EQ(feeds::user_name(), name);
    }
}

}  // namespace
