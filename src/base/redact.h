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

// A text that is kept, as it is written: only the credentials in it become "[hidden]", in that language.
std::string without_credentials(std::string_view text, std::string_view language);

// Whether what goes by that name is a key, a password or the like.
bool names_credential(std::string_view name);

}  // namespace base
