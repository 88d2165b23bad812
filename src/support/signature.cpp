#include "support/signature.h"

#include <array>
#include <cerrno>
#include <sodium.h>
#include <unistd.h>
#include <vector>

#include "base/text.h"

namespace support {

namespace {

using Bytes = std::vector<unsigned char>;
using Digest = std::array<unsigned char, crypto_generichash_BYTES_MAX>;

constexpr std::size_t header_size = 2 + 8;  // algorithm, key id
constexpr std::string_view prehashed_algorithm = "ED";

std::optional<Bytes> decode(std::string_view text) {
    Bytes bytes(text.size());
    std::size_t size = 0;
    if (::sodium_base642bin(bytes.data(), bytes.size(), text.data(), text.size(), "\r\n", &size, nullptr,
                            sodium_base64_VARIANT_ORIGINAL) != 0)
        return std::nullopt;
    bytes.resize(size);
    return bytes;
}

std::vector<std::string> decode_lines(std::string_view text) {
    std::vector<std::string> lines;
    const auto bytes = decode(text);
    if (!bytes) return lines;
    const std::string file{bytes->begin(), bytes->end()};
    for (const std::string_view line : base::lines(file))
        lines.emplace_back(line);
    return lines;
}

std::optional<Digest> digest_of(int file) {
    crypto_generichash_state state;
    ::crypto_generichash_init(&state, nullptr, 0, crypto_generichash_BYTES_MAX);
    Bytes piece(1 << 20);
    for (off_t offset = 0;;) {
        const ssize_t count = ::pread(file, piece.data(), piece.size(), offset);
        if (count < 0 && errno == EINTR) continue;
        if (count < 0) return std::nullopt;
        if (count == 0) break;
        ::crypto_generichash_update(&state, piece.data(), static_cast<std::size_t>(count));
        offset += count;
    }
    Digest digest{};
    ::crypto_generichash_final(&state, digest.data(), digest.size());
    return digest;
}

}  // namespace

std::optional<std::string> signed_comment(int file, std::string_view signature, std::string_view key) {
    constexpr std::string_view comment_prefix = "trusted comment: ";
    const std::vector<std::string> key_file = decode_lines(key);
    const std::vector<std::string> signature_file = decode_lines(signature);
    if (key_file.size() < 2 || signature_file.size() < 4 || !signature_file[2].starts_with(comment_prefix))
        return std::nullopt;

    const auto key_data = decode(key_file[1]);
    const auto file_signature = decode(signature_file[1]);
    const auto comment_signature = decode(signature_file[3]);
    if (!key_data || key_data->size() != header_size + crypto_sign_PUBLICKEYBYTES || !file_signature ||
        file_signature->size() != header_size + crypto_sign_BYTES || !comment_signature ||
        comment_signature->size() != crypto_sign_BYTES)
        return std::nullopt;
    const bool is_same_key =
        std::equal(key_data->begin() + 2, key_data->begin() + header_size, file_signature->begin() + 2);
    if (!is_same_key ||
        !std::equal(prehashed_algorithm.begin(), prehashed_algorithm.end(), file_signature->begin()))
        return std::nullopt;

    const unsigned char* const public_key = key_data->data() + header_size;
    const auto digest = digest_of(file);
    if (!digest || ::crypto_sign_verify_detached(file_signature->data() + header_size, digest->data(),
                                                 digest->size(), public_key) != 0)
        return std::nullopt;

    // The comment is signed together with the signature.
    std::string comment = signature_file[2].substr(comment_prefix.size());
    Bytes signed_bytes{file_signature->begin() + header_size, file_signature->end()};
    signed_bytes.insert(signed_bytes.end(), comment.begin(), comment.end());
    if (::crypto_sign_verify_detached(comment_signature->data(), signed_bytes.data(), signed_bytes.size(),
                                      public_key) != 0)
        return std::nullopt;
    return comment;
}

}  // namespace support
