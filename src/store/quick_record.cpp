#include "store/quick_record.h"

#include <algorithm>
#include <utility>

#include "base/failure.h"
#include "base/time.h"
#include "platform/seal.h"
#include "store/json_tree.h"

namespace store {

namespace {

// The parser for the next record on this thread. Parsed data belongs to its parser, and another record may be
// opened while one is in use, so every record needs its own.
thread_local std::unique_ptr<simdjson::dom::parser> idle;

std::unique_ptr<simdjson::dom::parser> take_parser() {
    return idle ? std::move(idle) : std::make_unique<simdjson::dom::parser>();
}

}  // namespace

QuickRecord::QuickRecord(std::string_view sealed)
    : json_(platform::open_sealed(sealed)), parser_(take_parser()) {
    const std::size_t size = json_.size();
    json_.resize(size + simdjson::SIMDJSON_PADDING);
    if (parser_->parse(json_.data(), size, false).get(value_)) throw Failure{"Invalid encrypted data"};
    is_object_ = !value_.get_object().get(record_);
}

// Keeps the parser for reuse unless it is large. It holds ten times the size of the largest text it has
// parsed.
QuickRecord::~QuickRecord() {
    constexpr std::size_t max_reused_capacity = 256 << 10;
    if (parser_->capacity() <= max_reused_capacity) idle = std::move(parser_);
}

Json QuickRecord::tree() const {
    return to_json_tree(value_);
}

std::string_view QuickRecord::text(std::string_view member) const {
    std::string_view found;
    if (!is_object_ || record_[member].get_string().get(found)) return {};
    return found;
}

std::string_view QuickRecord::text(std::string_view member, std::string_view inner) const {
    std::string_view found;
    if (!is_object_ || record_[member][inner].get_string().get(found)) return {};
    return found;
}

double QuickRecord::seconds(std::string_view member) const {
    simdjson::dom::element value;
    if (!is_object_ || record_[member].get(value)) return 0;
    double number = 0;
    if (!value.get_double().get(number)) return base::json_seconds(number);
    return base::json_seconds(std::string{text(member)});
}

Json QuickRecord::value(std::string_view member) const {
    simdjson::dom::element found;
    if (!is_object_ || record_[member].get(found)) return nullptr;
    return to_json_tree(found);
}

bool QuickRecord::flag(std::string_view member) const {
    bool value = false;
    return is_object_ && !record_[member].get_bool().get(value) && value;
}

bool QuickRecord::has_items(std::string_view member) const {
    simdjson::dom::array items;
    return is_object_ && !record_[member].get_array().get(items) && items.begin() != items.end();
}

std::vector<std::string_view> QuickRecord::texts(std::string_view member) const {
    std::vector<std::string_view> texts;
    simdjson::dom::array items;
    if (!is_object_ || record_[member].get_array().get(items)) return texts;
    for (const simdjson::dom::element item : items) {
        std::string_view text;
        if (item.get_string().get(text)) text = {};
        texts.push_back(text);
    }
    return texts;
}

Json QuickRecord::without(std::span<const std::string_view> members) const {
    Json rest = Json::object();
    if (!is_object_) return rest;
    for (const auto& [name, value] : record_) {
        if (std::ranges::count(members, name) == 0) rest[std::string{name}] = to_json_tree(value);
    }
    return rest;
}

}  // namespace store
