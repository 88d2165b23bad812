#include "phone/relay/letters.h"

#include <algorithm>
#include <fmt/format.h>

#include "base/numbers.h"
#include "base/time.h"

namespace phone {

namespace {

constexpr std::size_t longest_id = 40;
constexpr std::size_t longest_piece = 700'000;
constexpr std::size_t most_pieces = 61;
constexpr std::size_t most_open = 17;
constexpr std::size_t most_of_one_phone = 40 << 20;
constexpr std::size_t most_of_all = 120 << 20;
constexpr std::size_t most_remembered = 20'000;
constexpr std::int64_t most_seconds_apart = 300;
constexpr std::size_t slowest_line = 20'000;  // characters per second

struct Place {
    std::string_view id;
    std::size_t index = 0;
    std::size_t count = 0;
    std::string_view text;
};

std::optional<Place> read_piece(std::string_view piece) {
    std::array<std::string_view, 3> head;
    for (std::string_view& part : head) {
        const auto colon = piece.find(':');
        if (colon == std::string_view::npos) return std::nullopt;
        part = piece.substr(0, colon);
        piece.remove_prefix(colon + 1);
    }
    const auto index = base::read_number<std::size_t>(head[1]);
    const auto count = base::read_number<std::size_t>(head[2]);
    if (!index || !count || *count > most_pieces || *index >= *count || head[0].empty() ||
        head[0].size() > longest_id || piece.size() > longest_piece)
        return std::nullopt;
    return Place{head[0], *index, *count, piece};
}

}  // namespace

bool TakenRequests::take(const Json& request) {
    const std::int64_t now = base::now_seconds();
    const std::int64_t sent = base::integer(request, "ts") / 1000;
    const std::size_t length = base::text(request, "b").size();
    const std::int64_t last = sent + most_seconds_apart + static_cast<std::int64_t>(length / slowest_line);
    if (last < now || now + most_seconds_apart < sent) return false;
    if (!is_paired_(base::text(base::member(request, "h"), "authorization"))) return true;
    taken_.erase(taken_.begin(), taken_.lower_bound({now, ""}));
    return taken_.size() < most_remembered && taken_.emplace(last, base::text(request, "id")).second;
}

std::optional<Letter> Letters::take(const Json& message) {
    const std::string name{base::text(message, "c")};
    const std::string_view kind = base::text(message, "t");
    if (kind == "hello") greet(name, base::text(message, "pub"));
    const auto phone = phones_.find(name);
    if (phone == phones_.end()) return std::nullopt;
    if (kind == "close") {
        forget_pieces(phone->second);
        phones_.erase(phone);
    }
    if (kind != "msg") return std::nullopt;
    const auto sealed = add_piece(phone->second, base::text(message, "d"));
    return sealed ? open(name, phone->second, *sealed) : std::nullopt;
}

void Letters::greet(const std::string& name, std::string_view key) {
    Key session = derive_session_key(own_, pair_, key);
    if (!session) return;
    Phone& phone = phones_[name];
    forget_pieces(phone);
    phone.key = std::move(session);
}

void Letters::forget_pieces(Phone& phone) {
    size_ -= phone.size;
    phone.size = 0;
    phone.open.clear();
}

// Returns the whole text when its last piece has arrived.
std::optional<std::string> Letters::add_piece(Phone& phone, std::string_view piece) {
    const auto place = read_piece(piece);
    if (!place) return std::nullopt;
    auto found = phone.open.find(place->id);
    if (found == phone.open.end() && phone.open.size() >= most_open) return std::nullopt;
    if (phone.size + place->text.size() > most_of_one_phone || size_ + place->text.size() > most_of_all) {
        forget_pieces(phone);
        return std::nullopt;
    }
    if (found == phone.open.end()) {
        found = phone.open.emplace(place->id, Pieces{}).first;
        found->second.texts.resize(place->count);
        found->second.missing = place->count;
    }
    Pieces& pieces = found->second;
    if (pieces.texts.size() != place->count) return std::nullopt;
    std::optional<std::string>& slot = pieces.texts[place->index];
    const std::size_t before = slot ? slot->size() : 0;
    if (!slot) --pieces.missing;
    slot = place->text;
    phone.size += place->text.size() - before;
    size_ += place->text.size() - before;
    if (pieces.missing > 0) return std::nullopt;

    std::string whole;
    for (auto& text : pieces.texts)
        whole += *std::exchange(text, std::nullopt);
    phone.size -= whole.size();
    size_ -= whole.size();
    phone.open.erase(found);
    return whole;
}

std::optional<Letter> Letters::open(const std::string& name, const Phone& phone, std::string_view sealed) {
    const auto text = open_from_phone(phone.key, sealed);
    auto request = text ? base::read_json(*text) : std::nullopt;
    if (!request) return std::nullopt;
    const std::string_view id = base::text(*request, "id");
    if (id.empty() || id.size() > longest_id || !taken_.take(*request)) return std::nullopt;
    return Letter{name, phone.key, std::move(*request)};
}

std::size_t count_pieces(std::string_view sealed) {
    return std::max<std::size_t>(1, (sealed.size() + longest_piece - 1) / longest_piece);
}

std::string piece_of(std::string_view id, std::string_view sealed, std::size_t index) {
    return fmt::format("{}:{}:{}:{}", id, index, count_pieces(sealed),
                       sealed.substr(index * longest_piece, longest_piece));
}

}  // namespace phone
