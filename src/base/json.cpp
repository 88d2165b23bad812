#include "base/json.h"

#include <algorithm>
#include <limits>

#include "base/json_surrogates.h"

template class nlohmann::basic_json<>;

namespace base {

namespace {

using namespace std::string_view_literals;

const Json null_value;
const Json empty_array = Json::array();

// Checks the nesting before parsing, so that no tree is built from hostile input.
bool nests_deeper_than(int levels, std::string_view text) {
    int depth = 0;
    for (std::size_t i = 0; i < text.size(); ++i) {
        const char c = text[i];
        if (c == '"') {
            for (++i; i < text.size() && text[i] != '"'; ++i) {
                if (text[i] == '\\') ++i;
            }
        } else if (c == '[' || c == '{') {
            if (++depth > levels) return true;
        } else if (c == ']' || c == '}') {
            --depth;
        } else if (c == '/' && text.substr(i, 2) == "/*") {
            i = std::min(text.find("*/", i + 2), text.size()) + 1;
        } else if (c == '/') {  // a line comment; otherwise this is no JSON
            i = std::min(text.find_first_of("\r\n\0"sv, i), text.size());
        }
    }
    return false;
}

}  // namespace

void set_text(Json& value, const char* text) {
    value = std::string{text};
}

std::optional<Json> parse_json(std::string_view text, JsonOptions options) {
    if (nests_deeper_than(options.max_depth, text)) return std::nullopt;
    Json value = Json::parse(text, nullptr, false, options.allows_comments);
    if (!value.is_discarded()) return value;
    std::string repaired{text};
    if (repair_surrogates(repaired)) value = Json::parse(repaired, nullptr, false, options.allows_comments);
    if (value.is_discarded()) return std::nullopt;
    return value;
}

std::string serialize_json(const Json& value) {
    return value.dump(-1, ' ', false, Json::error_handler_t::replace);
}

bool is_deeper_than(const Json& value, int levels) {
    if (!value.is_structured()) return false;
    if (levels <= 0) return true;
    for (const Json& item : value) {
        if (is_deeper_than(item, levels - 1)) return true;
    }
    return false;
}

const Json& member(const Json& object, std::string_view key) {
    if (!object.is_object()) return null_value;
    const auto found = object.find(key);
    return found == object.end() ? null_value : *found;
}

std::string_view text(const Json& object, std::string_view key, std::string_view fallback) {
    const Json& value = member(object, key);
    return value.is_string() ? std::string_view{value.get_ref<const std::string&>()} : fallback;
}

std::optional<std::string> optional_text(const Json& object, std::string_view key) {
    const Json& value = member(object, key);
    if (!value.is_string()) return std::nullopt;
    return value.get<std::string>();
}

bool flag(const Json& object, std::string_view key, bool fallback) {
    const Json& value = member(object, key);
    return value.is_boolean() ? value.get<bool>() : fallback;
}

std::int64_t integer(const Json& object, std::string_view key, std::int64_t fallback) {
    const Json& value = member(object, key);
    if (!value.is_number_integer()) return fallback;
    constexpr std::int64_t max_value = std::numeric_limits<std::int64_t>::max();
    if (value.is_number_unsigned() && value.get<std::uint64_t>() > static_cast<std::uint64_t>(max_value))
        return max_value;
    return value.get<std::int64_t>();
}

double number(const Json& object, std::string_view key, double fallback) {
    const Json& value = member(object, key);
    return value.is_number() ? value.get<double>() : fallback;
}

std::vector<std::string> texts(const Json& object, std::string_view key) {
    std::vector<std::string> found;
    for (const Json& item : array(object, key)) {
        if (item.is_string()) found.push_back(item.get<std::string>());
    }
    return found;
}

const Json& array(const Json& object, std::string_view key) {
    const Json& value = member(object, key);
    return value.is_array() ? value : empty_array;
}

bool text_equals(const Json& object, std::string_view key, std::string_view expected) {
    const Json& value = member(object, key);
    return value.is_string() && value.get_ref<const std::string&>() == expected;
}

}  // namespace base
