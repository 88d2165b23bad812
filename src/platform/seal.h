#pragma once

#include <array>
#include <cstdint>
#include <filesystem>
#include <span>
#include <string>
#include <string_view>

namespace platform {

// Everything that is stored is sealed for the current user, with a random key that is made once and kept in a
// file of the home folder, apart from the data: a copied profile or backup opens nothing without it.

// Where the key lies. Nothing that an agent starts may read it.
std::filesystem::path key_file();

// Makes the key where there is none. That is only for a workspace that begins, or comes from elsewhere: what
// was sealed before a key got lost opens with that key alone, and a new one could be taken for it.
void make_key();

// People clear away their settings while the app runs, and the key lies among them: puts it back as this
// process knows it.
void keep_key();

// Both fail with this, also when there is no key.
inline constexpr const char* sealing_failure = "Windows data protection failed; local data was not reset";
std::string seal(std::string_view text);
inline constexpr std::size_t seal_size = 40;  // by which it makes a text longer
std::string open_sealed(std::string_view sealed);

// Hides what is of use to this process alone: its key is nowhere else.
class PassingSeal {
  public:
    PassingSeal();
    // Hides the bytes, or shows hidden ones again. No two contents may have the same place and time.
    void turn(std::span<char> bytes, std::uint64_t place, std::uint32_t time) const;

  private:
    std::array<unsigned char, 32> key_;
};

}  // namespace platform
