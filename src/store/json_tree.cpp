#include "store/json_tree.h"

namespace store {

Json to_json_tree(simdjson::dom::element value) {
    using Type = simdjson::dom::element_type;
    switch (value.type()) {
        case Type::ARRAY: {
            Json array = Json::array();
            for (const simdjson::dom::element item : simdjson::dom::array(value))
                array.push_back(to_json_tree(item));
            return array;
        }
        case Type::OBJECT: {
            Json::object_t members;  // stored in sorted order
            for (const auto& [name, item] : simdjson::dom::object(value))
                members.emplace_hint(members.end(), name, to_json_tree(item));
            return members;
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

std::optional<Json> parse_json_tree(std::string text) {
    const std::size_t size = text.size();
    text.resize(size + simdjson::SIMDJSON_PADDING);
    simdjson::dom::parser parser;
    simdjson::dom::element value;
    if (!parser.parse(text.data(), size, false).get(value)) return to_json_tree(value);
    // simdjson rejects integers of more than 64 bits.
    Json tree = Json::parse(std::string_view{text}.substr(0, size), nullptr, false);
    if (tree.is_discarded()) return std::nullopt;
    return tree;
}

}  // namespace store
