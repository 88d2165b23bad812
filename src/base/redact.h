#pragma once

#include <string>
#include <string_view>
#include <vector>

// What programs and services say when they fail may hold keys and the user's name. Nothing of it is shown,
// stored or logged before it went through here.
namespace base {

// The lines that are not blank, with single spaces. Words that look like credentials become "[skryto]", paths
// in a user's home "[cesta]".
std::vector<std::string> redacted_lines(std::string_view text);

// The last four of those lines on one line of at most 400 characters.
std::string redacted_summary(std::string_view text);

// The text as it is written, paths and spaces included; only what looks like a credential becomes "[skryto]".
std::string without_credentials(std::string_view text);

// Whether what goes by that name is a key, a password or the like.
bool names_credential(std::string_view name);

}  // namespace base
