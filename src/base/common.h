// Precompiled header: includes that nearly every file needs or that are slow to compile.
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <nlohmann/json.hpp>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Instantiated only in json.cpp.
extern template class nlohmann::basic_json<>;

namespace base {
void set_text(nlohmann::json& value, const char* text);
}

// Converts string literals through one function, instead of instantiating the library's conversion for each
// length of a literal.
template <std::size_t size>
struct nlohmann::adl_serializer<char[size]> {
    static void to_json(nlohmann::json& value, const char* text) { base::set_text(value, text); }
    static void to_json(nlohmann::ordered_json& value, const char* text) { value = std::string{text}; }
};
