#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

// What libsodium doesn't offer: the formats of others, and digests at the speed of the disk. OpenSSL would
// slow down every start, so it lies in a module that is opened at its first use.
namespace ciphers {

struct NamedFile {
    std::string_view name;
    int file = -1;
};

struct Functions {
    std::string (*sha256)(int file);  // of all that the file holds, in hexadecimal
    std::string (*sha256_of_files)(const std::vector<NamedFile>& files);  // of each name and what follows

    std::string (*hmac_sha1)(std::string_view key, std::string_view text);  // 20 bytes

    // AES-256-GCM: the text enciphered with its tag behind it. Opening gives nothing when the tag does not
    // fit, or when it was made for another purpose.
    std::string (*encipher)(std::string_view key, std::string_view nonce, std::string_view text,
                            std::string_view purpose);
    std::optional<std::string> (*decipher)(std::string_view key, std::string_view nonce,
                                           std::string_view enciphered, std::string_view purpose);

    // Keys on the curve P-256. A private one is a number of 32 bytes; its public one has 65.
    std::optional<std::string> (*public_key)(std::string_view own);  // nothing when that is no key
    // The 32 bytes that two know who have each other's public key, which may also come in its short forms.
    std::optional<std::string> (*shared_secret)(std::string_view own, std::string_view other);

    // HKDF with SHA-256: a key of 32 bytes.
    std::string (*derive_key)(std::string_view secret, std::string_view salt, std::string_view purpose);
};
inline constexpr const char* functions_symbol = "tavrel_ciphers";

const Functions& module();

}  // namespace ciphers
