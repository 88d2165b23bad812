#pragma once

#include <string>

// JavaScript programs may cut a string within a surrogate pair, or write the halves of a pair separately.
// Since parsers reject JSON with such halves, pairs are joined and single halves become U+FFFD.
// base::parse_json() does the same.
namespace base {

// Joins or replaces the halves. Returns false if there are none.
bool repair_surrogates(std::string& text);

}  // namespace base
