#pragma once

#include <optional>
#include <string>
#include <string_view>

// Parsing of what an official program prints during a sign-in.
namespace providers {

// Returns the output without terminal escapes. If more may follow, leaves out the last word, which may be
// incomplete.
std::string readable_output(std::string_view output, bool may_continue);

// Returns the address of the page on which the user signs in, only if it belongs to a known service.
std::optional<std::string> find_sign_in_page(std::string_view text);

// Returns a code such as "ABCD-1234" from a line of its own, which the user enters on that page.
std::optional<std::string> find_device_code(std::string_view text);

// Returns the line that best explains the failure, without secrets.
std::string sign_in_failure(std::string_view text);

}  // namespace providers
