#pragma once

#include <string>
#include <string_view>

namespace platform {

// Everything that is stored is sealed for the current user, with a random key that is made once and kept in a
// file of the home folder, apart from the data: a copied profile or backup opens nothing without it.
//
// Both fail with "Windows data protection failed; local data was not reset".
std::string seal(std::string_view text);
std::string open_sealed(std::string_view sealed);

}  // namespace platform
