#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Cryptography that libsodium doesn't offer: algorithms that other formats require, and digests as fast as
// the disk. OpenSSL would slow down every start, so it is in a module that is loaded at the first use.
namespace ciphers {

struct NamedFile {
    std::string_view name;
    int file = -1;
};

struct Functions {
    std::string (*sha256)(int file);  // of the file's contents, in hexadecimal
    std::string (*sha256_of_files)(const std::vector<NamedFile>& files);  // of all names and contents

    std::string (*hmac_sha1)(std::string_view key, std::string_view text);  // 20 bytes

    // AES-256-GCM. encrypt() appends the tag to the encrypted text. decrypt() returns nullopt if the tag
    // doesn't match, also if the associated data is not the same as for encrypt().
    std::string (*encrypt)(std::string_view key, std::string_view nonce, std::string_view text,
                           std::string_view associated_data);
    std::optional<std::string> (*decrypt)(std::string_view key, std::string_view nonce,
                                          std::string_view encrypted, std::string_view associated_data);

    // Keys on the curve P-256. Private keys have 32 bytes, public ones 65. Returns nullopt for an invalid
    // key.
    std::optional<std::string> (*public_key)(std::string_view private_key);
    // Returns the 32-byte secret that the owners of two key pairs share (ECDH), nullopt if a key is invalid.
    // `other` is a public key, which may be in a compressed form.
    std::optional<std::string> (*shared_secret)(std::string_view private_key, std::string_view other);

    // Derives a key of 32 bytes with HKDF and SHA-256.
    std::string (*derive_key)(std::string_view secret, std::string_view salt, std::string_view purpose);
};
inline constexpr const char* functions_symbol = "tavrel_ciphers";

const Functions& module();

}  // namespace ciphers
