#pragma once

#include <string>
#include <string_view>
#include <vector>

// Error output of programs and services may contain credentials and the user's name. It must pass through one
// of these functions before it is shown, stored or logged.
namespace base {

// Returns the non-blank lines with single spaces. Words that look like credentials become "[skryto]", paths
// in a user's home folder "[cesta]".
std::vector<std::string> redacted_lines(std::string_view text);

// Joins the last four of the redacted lines to one line of at most 400 characters.
std::string redacted_summary(std::string_view text);

// For texts that are stored as written: replaces only the credentials, with "[hidden]" in the given language.
std::string without_credentials(std::string_view text, std::string_view language);

// Whether the name stands for a credential, such as a key or a password.
bool is_credential_name(std::string_view name);

}  // namespace base
