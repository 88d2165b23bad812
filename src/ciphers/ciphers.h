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
    // fit.
    std::string (*encipher)(std::string_view key, std::string_view nonce, std::string_view text);
    std::optional<std::string> (*decipher)(std::string_view key, std::string_view nonce,
                                           std::string_view enciphered);
};
inline constexpr const char* functions_symbol = "tavrel_ciphers";

const Functions& module();

}  // namespace ciphers
