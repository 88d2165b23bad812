#include "phone/access.h"

#include <fmt/format.h>

#include "base/localize.h"
#include "phone/addresses.h"
#include "phone/code.h"
#include "phone/devices.h"
#include "phone/relay/pairing.h"
#include "phone/relay/sealing.h"
#include "store/records.h"

namespace phone {

namespace {

using store::Connection;
using store::Table;

constexpr int usual_port = 7731;
constexpr const char* unavailable = "Phone access unavailable";  // switched off while starting

// Contents of the settings row "mobile-access".
struct Switch {
    bool is_on = false;
    int port = usual_port;
};

// Returns null if the row is missing or unreadable. Only for display, and for checks in which a missing row
// denies access.
Json load_if_readable(Connection& db, const char* id) {
    const store::Record row = store::load_record(db, Table::settings, id);
    return row ? *row : Json();
}

Switch read_switch(const Json& row) {
    const std::int64_t port = base::integer(row, "port", -1);
    return {.is_on = base::flag(row, "enabled"),
            .port = 0 <= port && port < 65536 ? static_cast<int>(port) : usual_port};
}

void save_switch(Connection& db, const Switch& chosen) {
    const auto home = home_network();
    store::save_anew(db, Table::settings,
                     {{"id", "mobile-access"},
                      {"enabled", chosen.is_on},
                      {"port", chosen.port},
                      {"homeNetwork", home ? Json(*home) : Json()}});
}

Json or_null(const std::optional<std::string>& text) {
    return text ? Json(*text) : Json();
}

void note_tailscale_way(Connection& db, bool is_open) {
    store::save_anew(db, Table::settings, {{"id", "mobile-tailscale"}, {"open", is_open}});
}

}  // namespace

Access::Access(Computer computer)
    : workspace_(computer.profile.workspace),
      pages_(computer.front_end),
      router_(std::move(computer), pages_, pairing_),
      relay_(
          pages_,
          [this](const net::Incoming& request) {
              return is_running() ? std::optional{router_.answer(request)} : std::nullopt;
          },
          [this](std::string_view authorization) { return is_paired(authorization); }) {}

bool Access::is_paired(std::string_view authorization) {
    try {
        return find_device(*workspace_.lock(), authorization).has_value();
    } catch (const Failure&) {
        return false;
    }
}

Access::~Access() {
    stop_phone_access_server();
}

void Access::start_phone_access_at_launch(const std::stop_token& stop) {
    const int ends = ends_;
    const std::stop_callback at_the_end{stop, [this] { ++ends_; }};
    Switch chosen;
    bool is_way_left = false;
    {
        const auto db = workspace_.lock();
        const Json row = load_if_readable(*db, "mobile-access");
        chosen = read_switch(row);
        is_way_left = base::flag(load_if_readable(*db, "mobile-tailscale"), "open");
        if (chosen.is_on && base::member(row, "homeNetwork").is_null()) save_switch(*db, chosen);
    }
    try {
        if (chosen.is_on) return start_phone_access_server(chosen.port, ends, stop);
    } catch (const Failure& failure) {
        const std::lock_guard held{mutex_};
        trouble_ = failure.what();
    }
    // The server isn't running: whatever program uses its port now must not get what phones send.
    if (is_way_left) {
        TailscaleWay::end_left_one();
        note_tailscale_way(*workspace_.lock(), false);
    }
}

// Starts the server, or moves it to another port. Takes the new port before it gives up the old one, so that
// a failure changes nothing.
void Access::start_phone_access_server(int port, int ends, const std::stop_token& stop) {
    const std::lock_guard alone{starting_};
    {
        std::unique_lock held{mutex_};
        if (!server_ || port_ != port) {
            held.unlock();
            auto server = bind(port, ends);
            held.lock();
            if (ends != ends_) throw Failure{unavailable};
            std::swap(server_, server);
            port_ = port;
            trouble_.clear();
            if (server) end_beside(std::move(server));
        }
    }
    start_relay();
    // For phones that were paired through Tailscale.
    if (store::has_record(*workspace_.lock(), Table::settings, "mobile-tailscale"))
        open_tailscale_way(port, stop);
}

// Opens the port. Tries for 15 seconds, because the last run of the program may still be using it.
std::unique_ptr<net::Server> Access::bind(int port, int ends) {
    constexpr int most_tries = 60;
    constexpr std::chrono::milliseconds pause{250};
    const net::Route everything{
        .path = "/*",
        .run = [this](const net::Incoming& request) { return router_.answer(request); },
        .reads_itself = true};
    for (int tries = 1; ends == ends_; ++tries) {
        try {
            return std::make_unique<net::Server>(
                std::vector{everything},
                net::Server::Options{.address = "0.0.0.0", .port = port, .makes_room = true});
        } catch (const Failure&) {
            if (tries == most_tries) throw Failure{fmt::format("Port {} is in use; choose another", port)};
            std::this_thread::sleep_for(pause);
        }
    }
    throw Failure{unavailable};
}

void Access::start_relay() {
    const Json pairing = load_if_readable(*workspace_.lock(), "mobile-relay");
    if (base::flag(pairing, "enabled")) relay_.start(pairing);
}

// Ends the server in the background. It accepts no more requests, but those that are running may take their
// time. An earlier server that is still ending is not waited for either.
void Access::end_beside(std::unique_ptr<net::Server> server) {
    ending_ = std::jthread{
        [server = std::move(server), earlier = std::move(ending_)]() mutable { server.reset(); }};
}

void Access::stop_phone_access_server() {
    {
        const std::lock_guard held{mutex_};
        ++ends_;
        if (server_) end_beside(std::move(server_));
    }
    relay_.stop();
    close_tailscale_way();
}

// Publishes the port through Tailscale and returns the address, or nullopt. Its state is saved first, so that
// the next start can close it after a power failure.
std::optional<std::string> Access::open_tailscale_way(int port, const std::stop_token& stop) {
    note_tailscale_way(*workspace_.lock(), true);
    auto address = tailscale_.publish_tailscale_https(port, stop);
    if (!address) note_tailscale_way(*workspace_.lock(), false);
    if (is_running()) return address;
    close_tailscale_way();  // phone access was switched off meanwhile
    return std::nullopt;
}

void Access::close_tailscale_way() {
    if (tailscale_.end()) note_tailscale_way(*workspace_.lock(), false);
}

bool Access::is_running() {
    const std::lock_guard held{mutex_};
    return server_ != nullptr;
}

Json Access::status() {
    std::string trouble;
    {
        const std::lock_guard held{mutex_};
        trouble = trouble_;
    }
    const auto db = workspace_.lock();
    const Switch chosen = read_switch(load_if_readable(*db, "mobile-access"));
    const Json relay = load_if_readable(*db, "mobile-relay");
    return {{"enabled", chosen.is_on},
            {"port", chosen.port},
            {"problem", chosen.is_on && !trouble.empty() ? Json(trouble) : Json()},
            {"address", or_null(lan_phone_url(chosen.port))},
            {"tailscale", or_null(tailscale_phone_url(chosen.port))},
            {"devices", list_paired_device_views(*db)},
            {"relay",
             {{"available", !resolve_relay_server_address(relay).empty()},
              {"enabled", base::flag(relay, "enabled")},
              {"status", relay_.status()}}}};
}

Json Access::enable(const Json& wish) {
    const int ends = ends_;
    Switch chosen = read_switch(load_if_readable(*workspace_.lock(), "mobile-access"));
    chosen.is_on = base::flag(wish, "on");
    const std::int64_t port = base::integer(wish, "port");
    if (1024 <= port && port <= 65535) chosen.port = static_cast<int>(port);
    if (chosen.is_on) {
        start_phone_access_server(chosen.port, ends);
    } else {
        stop_phone_access_server();
        pairing_.end();
    }
    save_switch(*workspace_.lock(), chosen);
    return {
        {"address", or_null(lan_phone_url(chosen.port))}, {"enabled", chosen.is_on}, {"port", chosen.port}};
}

Json Access::revoke(const Json& wish) {
    const auto db = workspace_.lock();
    remove_device(*db, base::text(wish, "id"));
    return list_paired_device_views(*db);
}

Json Access::pair_code(const Json& wish) {
    const Switch chosen = read_switch(load_if_readable(*workspace_.lock(), "mobile-access"));
    if (!chosen.is_on) throw Failure{"Switch phone access on first"};
    const std::string code = pairing_.begin();
    const std::string_view language = base::text(wish, "lang");
    const std::string more = base::is_language(language) ? fmt::format("&lang={}", language) : "";
    if (base::is_text(wish, "via", "relay")) return pair_by_relay(code, more);
    if (base::is_text(wish, "via", "tailscale")) return pair_by_tailscale(chosen.port, code, more);
    throw Failure{
        "Pairing over the plain home network is no longer offered; use Tavrel's encrypted connection or "
        "Tailscale"};
}

Json Access::pair_by_relay(const std::string& code, const std::string& more) {
    const Json pairing = pair_mobile_relay(*workspace_.lock());
    if (!base::flag(pairing, "enabled")) throw Failure{"Switch on phone access through Tavrel first"};
    const std::string address =
        fmt::format("{}/p/{}/", resolve_relay_server_address(pairing), base::text(pairing, "pair"));
    const std::string link =
        fmt::format("{}#k={}&pair={}{}", address, relay_public_key_text(pairing), code, more);
    return {{"address", address},
            {"code", code},
            {"expiresIn", Pairing::lifetime},
            {"link", link},
            {"qr", render_pairing_qr(link)},
            {"secure", true},
            {"via", "relay"}};
}

Json Access::pair_by_tailscale(int port, const std::string& code, const std::string& more) {
    const auto direct = tailscale_phone_url(port);
    if (!direct) throw Failure{"Tailscale is not running on this computer"};
    const auto encrypted = open_tailscale_way(port);
    const std::string address = encrypted.value_or(*direct);
    const std::string link = fmt::format("{}/#pair={}{}", address, code, more);
    return {{"address", address},
            {"code", code},
            {"expiresIn", Pairing::lifetime},
            {"link", link},
            {"qr", render_pairing_qr(link)},
            {"certificates", tailscale_.has_certificates()},
            {"secure", encrypted.has_value()}};
}

Json Access::switch_relay(const Json& wish) {
    const bool is_on = base::flag(wish, "on");
    if (is_on && !is_running()) enable({{"on", true}});
    set_relay_enabled(*workspace_.lock(), is_on);
    if (is_on) {
        start_relay();
    } else {
        relay_.stop();
    }
    return {{"relay", is_on}, {"status", relay_.status()}};
}

// Forgets the relay and this computer's keys for it. All phones that use the relay must be paired again.
Json Access::reset_relay() {
    const Json pairing = pair_mobile_relay(*workspace_.lock());
    relay_.stop();
    forget_relay(*workspace_.lock());
    leave_relay(pairing);
    return {{"relay", false}};
}

}  // namespace phone
