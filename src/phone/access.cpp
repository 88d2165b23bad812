#include "phone/access.h"

#include <fmt/format.h>

#include "base/localize.h"
#include "phone/addresses.h"
#include "phone/devices.h"
#include "phone/qr_code.h"
#include "phone/relay/pairing.h"
#include "phone/relay/sealing.h"
#include "store/records.h"

namespace phone {

namespace {

using store::Connection;
using store::Table;

constexpr int default_port = 7731;
constexpr const char* unavailable = "Phone access unavailable";  // switched off while starting

// Contents of the settings row "mobile-access".
struct AccessSettings {
    bool is_on = false;
    int port = default_port;
};

// Returns null if the row is missing or unreadable. Only for display, and for checks in which a missing row
// denies access.
Json load_if_readable(Connection& db, const char* id) {
    const store::Record row = store::load_record(db, Table::settings, id);
    return row ? *row : Json();
}

AccessSettings parse_access_settings(const Json& row) {
    const std::int64_t port = base::integer(row, "port", -1);
    return {.is_on = base::flag(row, "enabled"),
            .port = 0 <= port && port < 65536 ? static_cast<int>(port) : default_port};
}

void save_access_settings(Connection& db, const AccessSettings& settings) {
    const auto home = home_network();
    store::force_save_record(db, Table::settings,
                             {{"id", "mobile-access"},
                              {"enabled", settings.is_on},
                              {"port", settings.port},
                              {"homeNetwork", home ? Json(*home) : Json()}});
}

Json or_null(const std::optional<std::string>& text) {
    return text ? Json(*text) : Json();
}

void save_tailscale_state(Connection& db, bool is_open) {
    store::force_save_record(db, Table::settings, {{"id", "mobile-tailscale"}, {"open", is_open}});
}

}  // namespace

Access::Access(Computer computer)
    : workspace_(computer.profile.workspace),
      pages_(computer.front_end),
      router_(std::move(computer), pages_, pairing_),
      relay_(
          pages_,
          [this](const net::ServerRequest& request) {
              return is_running() ? std::optional{router_.handle(request)} : std::nullopt;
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
    const int stop_count = stop_count_;
    const std::stop_callback on_stop{stop, [this] { ++stop_count_; }};
    AccessSettings settings;
    bool was_proxy_open = false;
    {
        const auto db = workspace_.lock();
        const Json row = load_if_readable(*db, "mobile-access");
        settings = parse_access_settings(row);
        was_proxy_open = base::flag(load_if_readable(*db, "mobile-tailscale"), "open");
        if (settings.is_on && base::member(row, "homeNetwork").is_null()) save_access_settings(*db, settings);
    }
    try {
        if (settings.is_on) return start_phone_access_server(settings.port, stop_count, stop);
    } catch (const Failure& failure) {
        const std::lock_guard lock{mutex_};
        start_error_ = failure.what();
    }
    // The server isn't running: whatever program uses its port now must not get what phones send.
    if (was_proxy_open) {
        TailscaleProxy::stop_leftover_proxy();
        save_tailscale_state(*workspace_.lock(), false);
    }
}

// Starts the server, or moves it to another port. Takes the new port before it gives up the old one, so that
// a failure changes nothing.
void Access::start_phone_access_server(int port, int stop_count, const std::stop_token& stop) {
    const std::lock_guard start_lock{start_mutex_};
    {
        std::unique_lock lock{mutex_};
        if (!server_ || port_ != port) {
            lock.unlock();
            auto server = bind(port, stop_count);
            lock.lock();
            if (stop_count != stop_count_) throw Failure{unavailable};
            std::swap(server_, server);
            port_ = port;
            start_error_.clear();
            if (server) stop_in_background(std::move(server));
        }
    }
    start_relay();
    // For phones that were paired through Tailscale.
    if (store::has_record(*workspace_.lock(), Table::settings, "mobile-tailscale"))
        start_tailscale_proxy(port, stop);
}

// Opens the port. Tries for 15 seconds, because the last run of the program may still be using it.
std::unique_ptr<net::Server> Access::bind(int port, int stop_count) {
    constexpr int max_tries = 60;
    constexpr std::chrono::milliseconds pause{250};
    const net::Route catch_all{
        .path = "/*",
        .handler = [this](const net::ServerRequest& request) { return router_.handle(request); },
        .streams_body = true};
    for (int tries = 1; stop_count == stop_count_; ++tries) {
        try {
            return std::make_unique<net::Server>(
                std::vector{catch_all},
                net::Server::Options{.address = "0.0.0.0", .port = port, .closes_idle_connections = true});
        } catch (const Failure&) {
            if (tries == max_tries) throw Failure{fmt::format("Port {} is in use; choose another", port)};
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
void Access::stop_in_background(std::unique_ptr<net::Server> server) {
    shutdown_thread_ = std::jthread{
        [server = std::move(server), earlier = std::move(shutdown_thread_)]() mutable { server.reset(); }};
}

void Access::stop_phone_access_server() {
    {
        const std::lock_guard lock{mutex_};
        ++stop_count_;
        if (server_) stop_in_background(std::move(server_));
    }
    relay_.stop();
    stop_tailscale_proxy();
}

// Publishes the port through Tailscale and returns the address, or nullopt. Its state is saved first, so that
// the next start can close it after a power failure.
std::optional<std::string> Access::start_tailscale_proxy(int port, const std::stop_token& stop) {
    save_tailscale_state(*workspace_.lock(), true);
    auto address = tailscale_.publish_tailscale_https(port, stop);
    if (!address) save_tailscale_state(*workspace_.lock(), false);
    if (is_running()) return address;
    stop_tailscale_proxy();  // phone access was switched off meanwhile
    return std::nullopt;
}

void Access::stop_tailscale_proxy() {
    if (tailscale_.stop()) save_tailscale_state(*workspace_.lock(), false);
}

bool Access::is_running() {
    const std::lock_guard lock{mutex_};
    return server_ != nullptr;
}

Json Access::status() {
    std::string start_error;
    {
        const std::lock_guard lock{mutex_};
        start_error = start_error_;
    }
    const auto db = workspace_.lock();
    const AccessSettings settings = parse_access_settings(load_if_readable(*db, "mobile-access"));
    const Json relay = load_if_readable(*db, "mobile-relay");
    return {{"enabled", settings.is_on},
            {"port", settings.port},
            {"problem", settings.is_on && !start_error.empty() ? Json(start_error) : Json()},
            {"address", or_null(lan_phone_url(settings.port))},
            {"tailscale", or_null(tailscale_phone_url(settings.port))},
            {"devices", list_paired_device_views(*db)},
            {"relay",
             {{"available", !resolve_relay_server_address(relay).empty()},
              {"enabled", base::flag(relay, "enabled")},
              {"status", relay_.status()}}}};
}

Json Access::enable(const Json& request) {
    const int stop_count = stop_count_;
    AccessSettings settings = parse_access_settings(load_if_readable(*workspace_.lock(), "mobile-access"));
    settings.is_on = base::flag(request, "on");
    const std::int64_t port = base::integer(request, "port");
    if (1024 <= port && port <= 65535) settings.port = static_cast<int>(port);
    if (settings.is_on) {
        start_phone_access_server(settings.port, stop_count);
    } else {
        stop_phone_access_server();
        pairing_.revoke_code();
    }
    save_access_settings(*workspace_.lock(), settings);
    return {{"address", or_null(lan_phone_url(settings.port))},
            {"enabled", settings.is_on},
            {"port", settings.port}};
}

Json Access::revoke(const Json& request) {
    const auto db = workspace_.lock();
    remove_device(*db, base::text(request, "id"));
    return list_paired_device_views(*db);
}

Json Access::pair_code(const Json& request) {
    const AccessSettings settings =
        parse_access_settings(load_if_readable(*workspace_.lock(), "mobile-access"));
    if (!settings.is_on) throw Failure{"Switch phone access on first"};
    const std::string code = pairing_.create_code();
    const std::string_view language = base::text(request, "lang");
    const std::string link_parameters = base::is_language(language) ? fmt::format("&lang={}", language) : "";
    if (base::text_equals(request, "via", "relay")) return pair_by_relay(code, link_parameters);
    if (base::text_equals(request, "via", "tailscale"))
        return pair_by_tailscale(settings.port, code, link_parameters);
    throw Failure{
        "Pairing over the plain home network is no longer offered; use Tavrel's encrypted connection or "
        "Tailscale"};
}

Json Access::pair_by_relay(const std::string& code, const std::string& link_parameters) {
    const Json pairing = pair_mobile_relay(*workspace_.lock());
    if (!base::flag(pairing, "enabled")) throw Failure{"Switch on phone access through Tavrel first"};
    const std::string address =
        fmt::format("{}/p/{}/", resolve_relay_server_address(pairing), base::text(pairing, "pair"));
    const std::string link =
        fmt::format("{}#k={}&pair={}{}", address, relay_public_key_text(pairing), code, link_parameters);
    return {{"address", address},
            {"code", code},
            {"expiresIn", Pairing::lifetime},
            {"link", link},
            {"qr", render_pairing_qr(link)},
            {"secure", true},
            {"via", "relay"}};
}

Json Access::pair_by_tailscale(int port, const std::string& code, const std::string& link_parameters) {
    const auto direct = tailscale_phone_url(port);
    if (!direct) throw Failure{"Tailscale is not running on this computer"};
    const auto encrypted = start_tailscale_proxy(port);
    const std::string address = encrypted.value_or(*direct);
    const std::string link = fmt::format("{}/#pair={}{}", address, code, link_parameters);
    return {{"address", address},
            {"code", code},
            {"expiresIn", Pairing::lifetime},
            {"link", link},
            {"qr", render_pairing_qr(link)},
            {"certificates", tailscale_.has_certificates()},
            {"secure", encrypted.has_value()}};
}

Json Access::switch_relay(const Json& request) {
    const bool is_on = base::flag(request, "on");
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
    delete_relay_pairing(*workspace_.lock());
    unregister_from_relay(pairing);
    return {{"relay", false}};
}

}  // namespace phone
