#include <cerrno>
#include <cstring>
#include <memory>
#include <openssl/evp.h>
#include <openssl/hmac.h>
#include <unistd.h>

#include "base/failure.h"
#include "base/ids.h"
#include "ciphers/ciphers.h"
#include "ciphers/module/curve.h"

namespace ciphers {

namespace {

constexpr std::size_t tag_size = 16;

using Cipher = std::unique_ptr<EVP_CIPHER_CTX, void (*)(EVP_CIPHER_CTX*)>;

void check(int result) {
    if (result != 1) throw Failure{"Encryption failed"};
}

const unsigned char* readable(std::string_view text) {
    return reinterpret_cast<const unsigned char*>(text.data());
}
unsigned char* writable(std::string& text) {
    return reinterpret_cast<unsigned char*>(text.data());
}

void update_with_file(EVP_MD_CTX* digest, int file, std::string& piece) {
    for (off_t offset = 0;;) {
        const ssize_t count = ::pread(file, piece.data(), piece.size(), offset);
        if (count < 0 && errno == EINTR) continue;
        if (count < 0) throw Failure{std::strerror(errno)};
        if (count == 0) return;
        check(::EVP_DigestUpdate(digest, piece.data(), static_cast<std::size_t>(count)));
        offset += count;
    }
}

std::string sha256_of_files(const std::vector<NamedFile>& files) {
    const std::unique_ptr<EVP_MD_CTX, void (*)(EVP_MD_CTX*)> digest{::EVP_MD_CTX_new(), &::EVP_MD_CTX_free};
    check(::EVP_DigestInit_ex(digest.get(), ::EVP_sha256(), nullptr));
    std::string piece(1 << 20, '\0');
    for (const NamedFile& file : files) {
        check(::EVP_DigestUpdate(digest.get(), file.name.data(), file.name.size()));
        update_with_file(digest.get(), file.file, piece);
    }
    std::string bytes(32, '\0');
    check(::EVP_DigestFinal_ex(digest.get(), writable(bytes), nullptr));
    return base::hex(bytes);
}

std::string sha256(int file) {
    return sha256_of_files({{"", file}});
}

std::string hmac_sha1(std::string_view key, std::string_view text) {
    std::string code(20, '\0');
    if (!::HMAC(::EVP_sha1(), key.data(), static_cast<int>(key.size()), readable(text), text.size(),
                writable(code), nullptr))
        throw Failure{"Encryption failed"};
    return code;
}

std::string hmac_sha256(std::string_view key, std::string_view text) {
    std::string code(32, '\0');
    if (!::HMAC(::EVP_sha256(), key.data(), static_cast<int>(key.size()), readable(text), text.size(),
                writable(code), nullptr))
        throw Failure{"Encryption failed"};
    return code;
}

std::string derive_key(std::string_view secret, std::string_view salt, std::string_view purpose) {
    const std::string pseudorandom_key = hmac_sha256(salt, secret);
    return hmac_sha256(pseudorandom_key, std::string{purpose} + '\x01');
}

std::string encrypt(std::string_view key, std::string_view nonce, std::string_view text,
                    std::string_view associated_data) {
    const Cipher cipher{::EVP_CIPHER_CTX_new(), &::EVP_CIPHER_CTX_free};
    std::string bytes(text.size() + tag_size, '\0');
    int length = 0;
    check(::EVP_EncryptInit_ex(cipher.get(), ::EVP_aes_256_gcm(), nullptr, readable(key), readable(nonce)));
    check(::EVP_EncryptUpdate(cipher.get(), nullptr, &length, readable(associated_data),
                              static_cast<int>(associated_data.size())));
    check(::EVP_EncryptUpdate(cipher.get(), writable(bytes), &length, readable(text),
                              static_cast<int>(text.size())));
    check(::EVP_EncryptFinal_ex(cipher.get(), writable(bytes) + length, &length));
    check(::EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_GCM_GET_TAG, tag_size, bytes.data() + text.size()));
    return bytes;
}

std::optional<std::string> decrypt(std::string_view key, std::string_view nonce, std::string_view encrypted,
                                   std::string_view associated_data) {
    if (encrypted.size() < tag_size) return std::nullopt;
    const Cipher cipher{::EVP_CIPHER_CTX_new(), &::EVP_CIPHER_CTX_free};
    std::string text(encrypted.size() - tag_size, '\0');
    std::string tag{encrypted.substr(text.size())};
    int length = 0;
    check(::EVP_DecryptInit_ex(cipher.get(), ::EVP_aes_256_gcm(), nullptr, readable(key), readable(nonce)));
    check(::EVP_DecryptUpdate(cipher.get(), nullptr, &length, readable(associated_data),
                              static_cast<int>(associated_data.size())));
    check(::EVP_DecryptUpdate(cipher.get(), writable(text), &length, readable(encrypted),
                              static_cast<int>(text.size())));
    check(::EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_GCM_SET_TAG, tag_size, tag.data()));
    if (::EVP_DecryptFinal_ex(cipher.get(), writable(text) + length, &length) != 1) return std::nullopt;
    return text;
}

}  // namespace

}  // namespace ciphers

extern "C" const ciphers::Functions tavrel_ciphers{
    .sha256 = ciphers::sha256,
    .sha256_of_files = ciphers::sha256_of_files,
    .hmac_sha1 = ciphers::hmac_sha1,
    .encrypt = ciphers::encrypt,
    .decrypt = ciphers::decrypt,
    .public_key = ciphers::public_key,
    .shared_secret = ciphers::shared_secret,
    .derive_key = ciphers::derive_key,
};
