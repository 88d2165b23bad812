#pragma once

#include <functional>
#include <map>
#include <set>
#include <string>
#include <vector>

#include "phone/relay/sealing.h"

namespace phone {

// Requests of paired phones that were accepted. Protects against the relay sending them again, even over a
// new connection: each is remembered as long as it would still be accepted. Requests of other phones are not
// remembered. Otherwise, anyone who knows the link could fill the list and lock all phones out.
class ReplayGuard {
  public:
    // Whether the phone with this Authorization header is paired.
    using IsPaired = std::function<bool(std::string_view authorization)>;
    explicit ReplayGuard(IsPaired is_paired) : is_paired_(std::move(is_paired)) {}

    // Returns false if the request was accepted before, or if its time is too far from now. Long requests may
    // be older, because sending them takes minutes.
    bool accept(const Json& request);

  private:
    const IsPaired is_paired_;
    std::set<std::pair<std::int64_t, std::string>> accepted_;  // when each expires, and its id
};

// A decrypted request of a phone: {id, ts, m, p, h, b}.
struct ReceivedRequest {
    std::string phone;  // the relay's id for its connection
    Key key;
    Json request;
};

// Reassembles and decrypts what phones send in pieces. Silently drops damaged, late and repeated requests.
class RequestReceiver {
  public:
    RequestReceiver(Key private_key, std::string pair_id, ReplayGuard& replay_guard)
        : private_key_(std::move(private_key)), pair_id_(std::move(pair_id)), replay_guard_(replay_guard) {}

    // Takes a message of the relay. Returns the request that it completes, if any.
    std::optional<ReceivedRequest> receive(const Json& message);

  private:
    struct Pieces {
        std::vector<std::optional<std::string>> texts;
        std::size_t missing = 0;
    };
    struct Phone {
        Key key;
        std::map<std::string, Pieces, std::less<>> incomplete;
        std::size_t size = 0;
    };

    void start_session(const std::string& phone, std::string_view key);
    void drop_pieces(Phone& phone);
    std::optional<std::string> add_piece(Phone& phone, std::string_view piece);
    std::optional<ReceivedRequest> decrypt(const std::string& name, const Phone& phone,
                                           std::string_view sealed);

    const Key private_key_;
    const std::string pair_id_;
    ReplayGuard& replay_guard_;
    std::map<std::string, Phone, std::less<>> phones_;
    std::size_t size_ = 0;  // of all incomplete texts
};

// An encrypted text is sent in pieces of the form "id:index:count:piece".
std::string piece_of(std::string_view id, std::string_view sealed, std::size_t index);
std::size_t count_pieces(std::string_view sealed);

}  // namespace phone
