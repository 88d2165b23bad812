#include "phone/relay/request_receiver.h"

#include <algorithm>
#include <fmt/format.h>

#include "base/numbers.h"
#include "base/time.h"

namespace phone {

namespace {

constexpr std::size_t max_id_length = 40;
constexpr std::size_t max_piece_length = 700'000;
constexpr std::size_t max_pieces = 61;
constexpr std::size_t max_incomplete = 17;
constexpr std::size_t max_phone_bytes = 40 << 20;
constexpr std::size_t max_total_bytes = 120 << 20;
constexpr std::size_t max_remembered = 20'000;
constexpr std::int64_t max_clock_difference = 300;
constexpr std::size_t min_transfer_rate = 20'000;  // characters per second

struct ParsedPiece {
    std::string_view id;
    std::size_t index = 0;
    std::size_t count = 0;
    std::string_view text;
};

std::optional<ParsedPiece> parse_piece(std::string_view piece) {
    std::array<std::string_view, 3> head;
    for (std::string_view& part : head) {
        const auto colon = piece.find(':');
        if (colon == std::string_view::npos) return std::nullopt;
        part = piece.substr(0, colon);
        piece.remove_prefix(colon + 1);
    }
    const auto index = base::parse_number<std::size_t>(head[1]);
    const auto count = base::parse_number<std::size_t>(head[2]);
    if (!index || !count || *count > max_pieces || *index >= *count || head[0].empty() ||
        head[0].size() > max_id_length || piece.size() > max_piece_length)
        return std::nullopt;
    return ParsedPiece{head[0], *index, *count, piece};
}

}  // namespace

bool ReplayGuard::accept(const Json& request) {
    const std::int64_t now = base::now_seconds();
    const std::int64_t sent = base::integer(request, "ts") / 1000;
    const std::size_t length = base::text(request, "b").size();
    const std::int64_t expires_at =
        sent + max_clock_difference + static_cast<std::int64_t>(length / min_transfer_rate);
    if (expires_at < now || now + max_clock_difference < sent) return false;
    if (!is_paired_(base::text(base::member(request, "h"), "authorization"))) return true;
    accepted_.erase(accepted_.begin(), accepted_.lower_bound({now, ""}));
    return accepted_.size() < max_remembered &&
           accepted_.emplace(expires_at, base::text(request, "id")).second;
}

std::optional<ReceivedRequest> RequestReceiver::receive(const Json& message) {
    const std::string name{base::text(message, "c")};
    const std::string_view kind = base::text(message, "t");
    if (kind == "hello") start_session(name, base::text(message, "pub"));
    const auto phone = phones_.find(name);
    if (phone == phones_.end()) return std::nullopt;
    if (kind == "close") {
        drop_pieces(phone->second);
        phones_.erase(phone);
    }
    if (kind != "msg") return std::nullopt;
    const auto sealed = add_piece(phone->second, base::text(message, "d"));
    return sealed ? decrypt(name, phone->second, *sealed) : std::nullopt;
}

void RequestReceiver::start_session(const std::string& name, std::string_view key) {
    Key session = derive_session_key(private_key_, pair_id_, key);
    if (!session) return;
    Phone& phone = phones_[name];
    drop_pieces(phone);
    phone.key = std::move(session);
}

void RequestReceiver::drop_pieces(Phone& phone) {
    size_ -= phone.size;
    phone.size = 0;
    phone.incomplete.clear();
}

// Returns the whole text when its last piece has arrived.
std::optional<std::string> RequestReceiver::add_piece(Phone& phone, std::string_view piece) {
    const auto parsed = parse_piece(piece);
    if (!parsed) return std::nullopt;
    auto found = phone.incomplete.find(parsed->id);
    if (found == phone.incomplete.end() && phone.incomplete.size() >= max_incomplete) return std::nullopt;
    if (phone.size + parsed->text.size() > max_phone_bytes || size_ + parsed->text.size() > max_total_bytes) {
        drop_pieces(phone);
        return std::nullopt;
    }
    if (found == phone.incomplete.end()) {
        found = phone.incomplete.emplace(parsed->id, Pieces{}).first;
        found->second.texts.resize(parsed->count);
        found->second.missing = parsed->count;
    }
    Pieces& pieces = found->second;
    if (pieces.texts.size() != parsed->count) return std::nullopt;
    std::optional<std::string>& slot = pieces.texts[parsed->index];
    const std::size_t before = slot ? slot->size() : 0;
    if (!slot) --pieces.missing;
    slot = parsed->text;
    phone.size += parsed->text.size() - before;
    size_ += parsed->text.size() - before;
    if (pieces.missing > 0) return std::nullopt;

    std::string complete_text;
    for (auto& text : pieces.texts)
        complete_text += *std::exchange(text, std::nullopt);
    phone.size -= complete_text.size();
    size_ -= complete_text.size();
    phone.incomplete.erase(found);
    return complete_text;
}

std::optional<ReceivedRequest> RequestReceiver::decrypt(const std::string& name, const Phone& phone,
                                                        std::string_view sealed) {
    const auto text = open_from_phone(phone.key, sealed);
    auto request = text ? base::parse_json(*text) : std::nullopt;
    if (!request) return std::nullopt;
    const std::string_view id = base::text(*request, "id");
    if (id.empty() || id.size() > max_id_length || !replay_guard_.accept(*request)) return std::nullopt;
    return ReceivedRequest{name, phone.key, std::move(*request)};
}

std::size_t count_pieces(std::string_view sealed) {
    return std::max<std::size_t>(1, (sealed.size() + max_piece_length - 1) / max_piece_length);
}

std::string piece_of(std::string_view id, std::string_view sealed, std::size_t index) {
    return fmt::format("{}:{}:{}:{}", id, index, count_pieces(sealed),
                       sealed.substr(index * max_piece_length, max_piece_length));
}

}  // namespace phone
