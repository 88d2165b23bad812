// Precompiled: what nearly every file needs and what is slow to compile.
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

// Compiled once, in json.cpp.
extern template class nlohmann::basic_json<>;

namespace base {
void set_text(nlohmann::json& value, const char* text);
}

// A literal becomes a value by that one function, not by a copy of half the library for each length of a
// literal.
template <std::size_t size>
struct nlohmann::adl_serializer<char[size]> {
    static void to_json(nlohmann::json& value, const char* text) { base::set_text(value, text); }
    static void to_json(nlohmann::ordered_json& value, const char* text) { value = std::string{text}; }
};
