#include <algorithm>
#include <fmt/core.h>
#include <limits>

#include "app/command.h"
#include "base/failure.h"

namespace app {

bool is_optional(Kind kind) {
    return kind == Kind::optional_text || kind == Kind::optional_boolean || kind == Kind::optional_texts;
}

namespace {

// Returns why the value doesn't fit the kind, null if it does.
const char* type_error(Kind kind, const Json& value) {
    if (is_optional(kind) && value.is_null()) return nullptr;
    switch (kind) {
        case Kind::text:
        case Kind::optional_text:
            return value.is_string() ? nullptr : "expected a string";
        case Kind::boolean:
        case Kind::optional_boolean:
            return value.is_boolean() ? nullptr : "expected a boolean";
        case Kind::texts:
        case Kind::optional_texts: {
            const auto is_text = [](const Json& item) { return item.is_string(); };
            const bool matches = value.is_array() && std::all_of(value.begin(), value.end(), is_text);
            return matches ? nullptr : "expected a list of strings";
        }
        case Kind::uint64:
            return value.is_number_unsigned() ? nullptr : "expected u64";
        case Kind::uint32: {
            constexpr std::uint64_t max_value = std::numeric_limits<std::uint32_t>::max();
            return value.is_number_unsigned() && value.get<std::uint64_t>() <= max_value ? nullptr
                                                                                         : "expected u32";
        }
        case Kind::json:
            return nullptr;
    }
    return nullptr;
}

std::vector<std::string> text_list(const Json& value) {
    return value.get<std::vector<std::string>>();
}

}  // namespace

Arguments::Arguments(std::string_view command, const std::vector<Key>& keys, Json values)
    : values_(std::move(values)) {
    for (const Key& key : keys) {
        const auto fail = [&](std::string_view reason) {
            throw Failure{fmt::format("invalid args `{}` for command `{}`: {}", key.name, command, reason)};
        };
        if (!values_.is_object()) {
            fail(fmt::format("command {} expected a value for key {} but the call brought no object", command,
                             key.name));
        }
        const auto found = values_.find(key.name);
        if (found == values_.end()) {
            if (!is_optional(key.kind))
                fail(fmt::format("command {} missing required key {}", command, key.name));
            continue;
        }
        if (const char* reason = type_error(key.kind, *found)) {
            fail(fmt::format("invalid type: {}, {}", found->type_name(), reason));
        }
    }
}

const std::string& Arguments::text(std::string_view key) const {
    return json(key).get_ref<const std::string&>();
}

std::optional<std::string> Arguments::optional_text(std::string_view key) const {
    return base::optional_text(values_, key);
}

bool Arguments::boolean(std::string_view key) const {
    return json(key).get<bool>();
}

std::optional<bool> Arguments::optional_boolean(std::string_view key) const {
    const Json& value = base::member(values_, key);
    if (value.is_null()) return std::nullopt;
    return value.get<bool>();
}

std::vector<std::string> Arguments::texts(std::string_view key) const {
    return text_list(json(key));
}

std::optional<std::vector<std::string>> Arguments::optional_texts(std::string_view key) const {
    const Json& value = base::member(values_, key);
    if (value.is_null()) return std::nullopt;
    return text_list(value);
}

std::uint64_t Arguments::uint64(std::string_view key) const {
    return json(key).get<std::uint64_t>();
}

const Json& Arguments::json(std::string_view key) const {
    return values_.at(std::string{key});
}

}  // namespace app
