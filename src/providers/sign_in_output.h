#pragma once

#include <optional>
#include <string>
#include <string_view>

// What an official program says while it signs somebody in.
namespace providers {

// An output without colours. While more may follow, its last word may be cut off and is left out.
std::string readable_output(std::string_view output, bool may_go_on);

// The page of the account's own service on which the person signs in.
std::optional<std::string> find_sign_in_page(std::string_view text);

// "ABCD-1234" on a line of its own, for the person to enter on that page.
std::optional<std::string> find_device_code(std::string_view text);

// The line that says best why it failed, without anything secret.
std::string sign_in_failure(std::string_view text);

}  // namespace providers
