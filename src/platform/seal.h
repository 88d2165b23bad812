#pragma once

#include <array>
#include <cstdint>
#include <filesystem>
#include <span>
#include <string>
#include <string_view>

namespace platform {

// All stored data is sealed (encrypted) for the current user with a random key. The key is created once and
// kept in the home folder, apart from the data: a copied profile or backup is useless without it.

// Path of the key. Programs that an agent starts must not be able to read it.
std::filesystem::path key_file();

// Creates the key if there is none. Only for a workspace that is new or comes from elsewhere: after a key is
// lost, existing data needs that very key, and a new one could be mistaken for it.
void make_key();

// Writes the key file again from memory if it is missing. It is among the user's settings, which can be
// deleted while the app is running.
void restore_key_file();

// Message with which seal() and open_sealed() fail, also if there is no key.
inline constexpr const char* sealing_failure = "Windows data protection failed; local data was not reset";
std::string seal(std::string_view text);
inline constexpr std::size_t seal_size = 40;  // bytes that seal() adds to a text
std::string open_sealed(std::string_view sealed);

// Encrypts temporary data for this process alone. The key exists only in this object.
class EphemeralCipher {
  public:
    EphemeralCipher();
    // Encrypts the bytes in place, or decrypts them. No two contents may have the same `position` and
    // `write_count`.
    void apply(std::span<char> bytes, std::uint64_t position, std::uint32_t write_count) const;

  private:
    std::array<unsigned char, 32> key_;
};

}  // namespace platform
