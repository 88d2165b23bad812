#pragma once

#include <functional>
#include <map>
#include <set>
#include <string>
#include <vector>

#include "phone/relay/sealing.h"

namespace phone {

// Requests of paired phones that were taken already. The relay could say them again, also over a new
// connection, and after many of its own: none is forgotten as long as it would be taken. Others are not
// remembered, else whoever knows the link could fill the list and shut all phones out.
class TakenRequests {
  public:
    // Whether a phone that sends this "Authorization" is paired.
    using IsPaired = std::function<bool(std::string_view authorization)>;
    explicit TakenRequests(IsPaired is_paired) : is_paired_(std::move(is_paired)) {}

    // False when it was here before, or is not of now. A long one was on its way for minutes.
    bool take(const Json& request);

  private:
    const IsPaired is_paired_;
    std::set<std::pair<std::int64_t, std::string>> taken_;  // with the time up to which each would be taken
};

// A phone's request as it was sealed: {id, ts, m, p, h, b}.
struct Letter {
    std::string phone;  // the relay's name for its connection
    Key key;
    Json request;
};

// Puts together and opens what phones send in pieces. What is damaged, late or here for the second time is
// dropped without a word.
class Letters {
  public:
    Letters(Key own, std::string pair, TakenRequests& taken)
        : own_(std::move(own)), pair_(std::move(pair)), taken_(taken) {}

    // A message of the relay; gives the request that it completes.
    std::optional<Letter> take(const Json& message);

  private:
    struct Pieces {
        std::vector<std::optional<std::string>> texts;
        std::size_t missing = 0;
    };
    struct Phone {
        Key key;
        std::map<std::string, Pieces, std::less<>> open;
        std::size_t size = 0;
    };

    void greet(const std::string& phone, std::string_view key);
    void forget_pieces(Phone& phone);
    std::optional<std::string> add_piece(Phone& phone, std::string_view piece);
    std::optional<Letter> open(const std::string& name, const Phone& phone, std::string_view sealed);

    const Key own_;
    const std::string pair_;
    TakenRequests& taken_;
    std::map<std::string, Phone, std::less<>> phones_;
    std::size_t size_ = 0;  // of all pieces that wait
};

// The pieces in which a sealed text travels: "id:index:count:piece".
std::string piece_of(std::string_view id, std::string_view sealed, std::size_t index);
std::size_t count_pieces(std::string_view sealed);

}  // namespace phone
