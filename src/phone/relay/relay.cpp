#include "phone/relay/relay.h"

#include <fmt/format.h>

#include "base/background.h"
#include "base/guarded.h"
#include "base/ids.h"
#include "base/text.h"
#include "net/http.h"
#include "net/web_socket.h"
#include "phone/relay/bounded_thread_pool.h"
#include "phone/relay/bundle.h"
#include "phone/relay/pairing.h"

namespace phone {

namespace {

using namespace std::chrono_literals;

constexpr int parallel_requests = 12;
constexpr std::size_t max_message = 1 << 20;
constexpr std::size_t max_unsent = 2 << 20;  // low, so that small responses can overtake large ones
constexpr std::size_t min_large_bytes = 1 << 20;

std::shared_ptr<net::WebSocket> connect(const Json& pairing, const std::stop_token& stop) {
    std::string address = resolve_relay_server_address(pairing);
    for (const auto& [web, socket] : {std::pair{"https://", "wss://"}, {"http://", "ws://"}})
        address = base::replace_all(address, web, socket);
    const std::string secret{base::text(pairing, "secret")};
    if (address.find("://") == std::string::npos) throw Failure{"Bad relay address"};
    if (std::ranges::any_of(secret, [](unsigned char c) { return (c < 0x20 && c != '\t') || c == 0x7F; }))
        throw Failure{"Bad relay secret"};
    // The relay admits phones that know this computer's public key. It gets only a hash of that key.
    const std::string url = fmt::format("{}/ws/pc?pair={}&ph={}", address, base::text(pairing, "pair"),
                                        base::sha256_hex(relay_public_key_text(pairing)));
    try {
        return net::open_web_socket({.url = url,
                                     .headers = {{"Authorization", "Bearer " + secret}},
                                     .max_message = max_message,
                                     .stop = stop});
    } catch (const std::exception& failure) {
        throw Failure{fmt::format("Relay unreachable: {}", failure.what())};
    }
}

// Sends the response in pieces. Large ones are sent one at a time to save memory, because the relay may stop
// reading. A GET request that has to wait drops its response and creates it again when its turn comes.
NO_LOCK_CHECK void send_response(net::WebSocket& socket, std::mutex& large_mutex,
                                 const RequestHandler& handler, const ReceivedRequest& received,
                                 const std::stop_token& stop) {
    std::unique_lock large_lock{large_mutex, std::defer_lock};
    // One image at a time, because creating it takes many times the memory of the response.
    if (base::text(received.request, "p").starts_with("/api/image?")) large_lock.lock();
    std::string text = answer_relayed_request(handler, received.request, stop);
    if (large_lock && text.size() <= min_large_bytes) large_lock.unlock();
    if (text.size() > min_large_bytes && !large_lock && !large_lock.try_lock()) {
        const bool is_repeatable = !base::text_equals(received.request, "m", "POST");
        if (is_repeatable) text = {};
        large_lock.lock();
        if (is_repeatable) text = answer_relayed_request(handler, received.request, stop);
    }
    const std::string sealed = seal_for_phone(received.key, std::move(text));
    const std::string_view id = base::text(received.request, "id");
    for (std::size_t i = 0; i < count_pieces(sealed) && socket.wait_for_capacity(max_unsent); ++i)
        socket.send(
            base::serialize_json({{"t", "msg"}, {"c", received.phone}, {"d", piece_of(id, sealed, i)}}));
}

}  // namespace

void Relay::start(const Json& pairing) {
    const std::lock_guard lock{switch_mutex_};
    thread_ = {};
    set_running(true);
    thread_ = std::jthread{[this, pairing](const std::stop_token& stop) { keep_connected(pairing, stop); }};
}

void Relay::stop() {
    const std::lock_guard lock{switch_mutex_};
    thread_.request_stop();  // not waited for: it may still be looking up the relay's address
    set_running(false);
}

void Relay::set_running(bool is_running) {
    const std::lock_guard lock{mutex_};
    is_running_ = is_running;
    is_connected_ = false;
}

Json Relay::status() {
    const std::lock_guard lock{mutex_};
    return {{"connected", is_connected_}, {"error", error_}, {"running", is_running_}};
}

void Relay::set_state(bool is_connected, std::optional<std::string> error) {
    const std::lock_guard lock{mutex_};
    is_connected_ = is_connected && is_running_;
    if (error) error_ = std::move(*error);
}

void Relay::keep_connected(const Json& pairing, const std::stop_token& stop) {
    for (std::chrono::seconds pause = 2s;; pause = std::min<std::chrono::seconds>(2 * pause, 60s)) {
        try {
            run_connection(pairing, stop);
            pause = 2s;
            set_state(false);
        } catch (const std::exception& failure) {
            if (!stop.stop_requested()) set_state(false, failure.what());
        }
        if (!base::wait(pause, stop)) return;
    }
}

void Relay::run_connection(const Json& pairing, const std::stop_token& stop) {
    const std::shared_ptr<net::WebSocket> socket = connect(pairing, stop);
    const std::stop_callback closing{stop, [&] { socket->close(); }};
    set_state(true, "");
    const PageBundle bundle = build_page_bundle(pages_, resolve_relay_server_address(pairing));
    socket->send(bundle.announcement());
    RequestReceiver receiver{decode_relay_key(pairing), std::string{base::text(pairing, "pair")},
                             replay_guard_};
    std::mutex large_mutex;
    BoundedThreadPool workers{parallel_requests};
    while (const auto text = socket->receive()) {
        const auto message = base::parse_json(*text);
        if (!message) continue;
        if (base::text_equals(*message, "t", "bundle-need")) socket->send(bundle.message());
        if (auto received = receiver.receive(*message))
            workers.add([&, received_request = std::move(*received)](const std::stop_token& worker_stop) {
                send_response(*socket, large_mutex, handler_, received_request, worker_stop);
            });
    }
}

void unregister_from_relay(const Json& pairing) {
    try {
        net::send({.url = resolve_relay_server_address(pairing) + "/remove",
                   .method = "POST",
                   .headers = {{"Content-Type", "application/json"}},
                   .body = base::serialize_json({{"pair", base::member(pairing, "pair")},
                                                 {"secret", base::member(pairing, "secret")}}),
                   .timeout = 10s});
    } catch (const Failure&) {
        // The relay may no longer exist.
    }
}

}  // namespace phone
