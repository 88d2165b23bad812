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
constexpr std::string_view signs_digest = "ED";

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
    for (off_t place = 0;;) {
        const ssize_t count = ::pread(file, piece.data(), piece.size(), place);
        if (count < 0 && errno == EINTR) continue;
        if (count < 0) return std::nullopt;
        if (count == 0) break;
        ::crypto_generichash_update(&state, piece.data(), static_cast<std::size_t>(count));
        place += count;
    }
    Digest digest{};
    ::crypto_generichash_final(&state, digest.data(), digest.size());
    return digest;
}

}  // namespace

std::optional<std::string> signed_comment(int file, std::string_view signature, std::string_view key) {
    constexpr std::string_view comment_mark = "trusted comment: ";
    const std::vector<std::string> key_file = decode_lines(key);
    const std::vector<std::string> signature_file = decode_lines(signature);
    if (key_file.size() < 2 || signature_file.size() < 4 || !signature_file[2].starts_with(comment_mark))
        return std::nullopt;

    const auto known = decode(key_file[1]);
    const auto of_file = decode(signature_file[1]);
    const auto of_both = decode(signature_file[3]);
    if (!known || known->size() != header_size + crypto_sign_PUBLICKEYBYTES || !of_file ||
        of_file->size() != header_size + crypto_sign_BYTES || !of_both ||
        of_both->size() != crypto_sign_BYTES)
        return std::nullopt;
    const bool is_of_key = std::equal(known->begin() + 2, known->begin() + header_size, of_file->begin() + 2);
    if (!is_of_key || !std::equal(signs_digest.begin(), signs_digest.end(), of_file->begin()))
        return std::nullopt;

    const unsigned char* const public_key = known->data() + header_size;
    const auto digest = digest_of(file);
    if (!digest || ::crypto_sign_verify_detached(of_file->data() + header_size, digest->data(),
                                                 digest->size(), public_key) != 0)
        return std::nullopt;

    // The comment is signed together with the signature.
    std::string comment = signature_file[2].substr(comment_mark.size());
    Bytes both{of_file->begin() + header_size, of_file->end()};
    both.insert(both.end(), comment.begin(), comment.end());
    if (::crypto_sign_verify_detached(of_both->data(), both.data(), both.size(), public_key) != 0)
        return std::nullopt;
    return comment;
}

}  // namespace support
