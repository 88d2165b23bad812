#include "store/quick_record.h"

#include <algorithm>

#include "base/failure.h"
#include "base/time.h"
#include "platform/seal.h"

namespace store {

namespace {

Json tree_of(simdjson::dom::element value) {
    using Type = simdjson::dom::element_type;
    switch (value.type()) {
        case Type::ARRAY: {
            Json array = Json::array();
            for (const simdjson::dom::element item : simdjson::dom::array(value))
                array.push_back(tree_of(item));
            return array;
        }
        case Type::OBJECT: {
            Json object = Json::object();
            for (const auto& [name, item] : simdjson::dom::object(value))
                object[std::string{name}] = tree_of(item);
            return object;
        }
        case Type::INT64: {
            const std::int64_t number(value);
            return number < 0 ? Json(number) : Json(static_cast<std::uint64_t>(number));
        }
        case Type::UINT64:
            return std::uint64_t(value);
        case Type::DOUBLE:
            return double(value);
        case Type::STRING:
            return std::string_view(value);
        case Type::BOOL:
            return bool(value);
        case Type::NULL_VALUE:
            break;
    }
    return nullptr;
}

}  // namespace

QuickRecord::QuickRecord(std::string_view sealed) : json_(platform::open_sealed(sealed)) {
    thread_local simdjson::dom::parser parser;
    const std::size_t size = json_.size();
    json_.resize(size + simdjson::SIMDJSON_PADDING);
    simdjson::dom::element value;
    if (parser.parse(json_.data(), size, false).get(value)) throw Failure{"Invalid encrypted data"};
    is_object_ = !value.get_object().get(record_);
}

std::string_view QuickRecord::text(std::string_view member) const {
    std::string_view found;
    if (!is_object_ || record_[member].get_string().get(found)) return {};
    return found;
}

double QuickRecord::seconds(std::string_view member) const {
    simdjson::dom::element value;
    if (!is_object_ || record_[member].get(value)) return 0;
    double number = 0;
    if (!value.get_double().get(number)) return base::json_seconds(number);
    return base::json_seconds(std::string{text(member)});
}

Json QuickRecord::without(std::span<const std::string_view> members) const {
    Json rest = Json::object();
    if (!is_object_) return rest;
    for (const auto& [name, value] : record_) {
        if (std::ranges::count(members, name) == 0) rest[std::string{name}] = tree_of(value);
    }
    return rest;
}

}  // namespace store
