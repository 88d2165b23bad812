#include "phone/relay/relay.h"

#include <fmt/format.h>

#include "base/background.h"
#include "base/guarded.h"
#include "base/ids.h"
#include "base/text.h"
#include "net/http.h"
#include "net/web_socket.h"
#include "phone/relay/bundle.h"
#include "phone/relay/pairing.h"
#include "phone/relay/workers.h"

namespace phone {

namespace {

using namespace std::chrono_literals;

constexpr int answered_at_once = 12;
constexpr std::size_t most_message = 1 << 20;
constexpr std::size_t most_unsent = 2 << 20;  // low, so that small responses can overtake large ones
constexpr std::size_t is_large = 1 << 20;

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
        return net::connect({.url = url,
                             .headers = {{"Authorization", "Bearer " + secret}},
                             .most_message = most_message,
                             .stop = stop});
    } catch (const std::exception& failure) {
        throw Failure{fmt::format("Relay unreachable: {}", failure.what())};
    }
}

// Sends the response in pieces. Large ones are sent one at a time to save memory, because the relay may stop
// reading. A GET request that has to wait drops its response and creates it again when its turn comes.
HANDS_LOCKS_ON void answer(net::WebSocket& socket, std::mutex& large, const Answering& answering,
                           const Letter& letter, const std::stop_token& stop) {
    std::unique_lock alone{large, std::defer_lock};
    // One image at a time, because creating it takes many times the memory of the response.
    if (base::text(letter.request, "p").starts_with("/api/image?")) alone.lock();
    std::string text = answer_relayed_request(answering, letter.request, stop);
    if (alone && text.size() <= is_large) alone.unlock();
    if (text.size() > is_large && !alone && !alone.try_lock()) {
        const bool only_asks = !base::is_text(letter.request, "m", "POST");
        if (only_asks) text = {};
        alone.lock();
        if (only_asks) text = answer_relayed_request(answering, letter.request, stop);
    }
    const std::string sealed = seal_for_phone(letter.key, std::move(text));
    const std::string_view id = base::text(letter.request, "id");
    for (std::size_t i = 0; i < count_pieces(sealed) && socket.wait_for_room(most_unsent); ++i)
        socket.send(base::write_json({{"t", "msg"}, {"c", letter.phone}, {"d", piece_of(id, sealed, i)}}));
}

}  // namespace

void Relay::start(const Json& pairing) {
    const std::lock_guard held{switching_};
    loop_ = {};
    switch_to(true);
    loop_ = std::jthread{[this, pairing](const std::stop_token& stop) { run(pairing, stop); }};
}

void Relay::stop() {
    const std::lock_guard held{switching_};
    loop_.request_stop();  // not waited for: it may still be looking up the relay's address
    switch_to(false);
}

void Relay::switch_to(bool is_running) {
    const std::lock_guard held{mutex_};
    is_running_ = is_running;
    is_connected_ = false;
}

Json Relay::status() {
    const std::lock_guard held{mutex_};
    return {{"connected", is_connected_}, {"error", trouble_}, {"running", is_running_}};
}

void Relay::note_state(bool is_connected, std::optional<std::string> trouble) {
    const std::lock_guard held{mutex_};
    is_connected_ = is_connected && is_running_;
    if (trouble) trouble_ = std::move(*trouble);
}

void Relay::run(const Json& pairing, const std::stop_token& stop) {
    for (std::chrono::seconds pause = 2s;; pause = std::min<std::chrono::seconds>(2 * pause, 60s)) {
        try {
            talk(pairing, stop);
            pause = 2s;
            note_state(false);
        } catch (const std::exception& failure) {
            if (!stop.stop_requested()) note_state(false, failure.what());
        }
        if (!base::wait(pause, stop)) return;
    }
}

void Relay::talk(const Json& pairing, const std::stop_token& stop) {
    const std::shared_ptr<net::WebSocket> socket = connect(pairing, stop);
    const std::stop_callback closing{stop, [&] { socket->close(); }};
    note_state(true, "");
    const PageBundle bundle = build_page_bundle(pages_, resolve_relay_server_address(pairing));
    socket->send(bundle.have_message());
    Letters letters{decode_relay_key(pairing), std::string{base::text(pairing, "pair")}, taken_};
    std::mutex large;
    Workers workers{answered_at_once};
    while (const auto text = socket->receive()) {
        const auto message = base::read_json(*text);
        if (!message) continue;
        if (base::is_text(*message, "t", "bundle-need")) socket->send(bundle.message());
        if (auto letter = letters.take(*message))
            workers.add([&, letter = std::move(*letter)](const std::stop_token& ends) {
                answer(*socket, large, answering_, letter, ends);
            });
    }
}

void leave_relay(const Json& pairing) {
    try {
        net::send({.url = resolve_relay_server_address(pairing) + "/remove",
                   .method = "POST",
                   .headers = {{"Content-Type", "application/json"}},
                   .body = base::write_json({{"pair", base::member(pairing, "pair")},
                                             {"secret", base::member(pairing, "secret")}}),
                   .time = 10s});
    } catch (const Failure&) {
        // The relay may no longer exist.
    }
}

}  // namespace phone
