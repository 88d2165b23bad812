#include "platform/seal.h"

#include <array>
#include <atomic>
#include <cstring>
#include <fcntl.h>
#include <mutex>
#include <sodium.h>
#include <unistd.h>

#include "base/failure.h"
#include "base/files.h"
#include "base/ids.h"
#include "platform/folders.h"

namespace platform {

// Depends only on HOME, because tool servers get hardly any other variables.
std::filesystem::path key_file() {
    return home_folder() / ".config" / "tavrel" / "seal.key";
}

namespace {

constexpr std::size_t key_size = crypto_aead_xchacha20poly1305_ietf_KEYBYTES;
constexpr std::size_t nonce_size = crypto_aead_xchacha20poly1305_ietf_NPUBBYTES;
constexpr std::size_t tag_size = crypto_aead_xchacha20poly1305_ietf_ABYTES;
static_assert(seal_size == nonce_size + tag_size);

// The key, cached for this process.
struct CachedKey {
    std::mutex mutex;
    std::string bytes;                  // empty after a failure, so that the next call tries again
    std::atomic<bool> is_read = false;  // once set, threads don't need the mutex
};
CachedKey& cached_key() {
    static CachedKey key;
    return key;
}

void read_key(std::string& key) {
    if (::sodium_init() < 0) throw Failure{sealing_failure};
    const std::string bytes = base::read_file(key_file(), key_size);
    if (bytes.size() != key_size) throw Failure{sealing_failure};
    key = bytes;
}

const unsigned char* key() {
    CachedKey& key = cached_key();
    if (!key.is_read) {
        const std::lock_guard lock{key.mutex};
        if (key.bytes.empty()) base::or_fail(sealing_failure, [&] { read_key(key.bytes); });
        key.is_read = true;
    }
    return reinterpret_cast<const unsigned char*>(key.bytes.data());
}

unsigned char* writable(std::string& text) {
    return reinterpret_cast<unsigned char*>(text.data());
}
const unsigned char* readable(std::string_view text) {
    return reinterpret_cast<const unsigned char*>(text.data());
}

}  // namespace

// Several processes may do this at once: each writes its key to a temporary file and links it to the final
// name, which only the first can do.
void make_key() {
    const auto file = key_file();
    std::error_code error;
    if (std::filesystem::exists(std::filesystem::symlink_status(file, error))) return;
    base::make_private_folder(file.parent_path());
    const auto temporary_path = file.parent_path() / (".seal." + base::new_uuid());
    // A key that is already in use is written again, because it has to open what this process seals.
    base::write_file(temporary_path,
                     cached_key().is_read ? cached_key().bytes : base::random_bytes(key_size));
    ::link(temporary_path.c_str(), file.c_str());
    ::unlink(temporary_path.c_str());
    base::sync_folder(file.parent_path());
}

void restore_key_file() {
    if (cached_key().is_read) make_key();
}

std::string seal(std::string_view text) {
    const unsigned char* const secret = key();
    std::string sealed(nonce_size + text.size() + tag_size, '\0');
    ::randombytes_buf(sealed.data(), nonce_size);
    ::crypto_aead_xchacha20poly1305_ietf_encrypt(writable(sealed) + nonce_size, nullptr, readable(text),
                                                 text.size(), nullptr, 0, nullptr, readable(sealed), secret);
    return sealed;
}

std::string open_sealed(std::string_view sealed) {
    const unsigned char* const secret = key();
    if (sealed.size() < nonce_size + tag_size) throw Failure{sealing_failure};
    std::string text(sealed.size() - nonce_size - tag_size, '\0');
    const int refused = ::crypto_aead_xchacha20poly1305_ietf_decrypt(
        writable(text), nullptr, nullptr, readable(sealed) + nonce_size, sealed.size() - nonce_size, nullptr,
        0, readable(sealed), secret);
    if (refused) throw Failure{sealing_failure};
    return text;
}

EphemeralCipher::EphemeralCipher() {
    static_assert(sizeof key_ == crypto_stream_chacha20_ietf_KEYBYTES);
    ::randombytes_buf(key_.data(), key_.size());
}

void EphemeralCipher::apply(std::span<char> bytes, std::uint64_t position, std::uint32_t write_count) const {
    std::array<unsigned char, crypto_stream_chacha20_ietf_NONCEBYTES> nonce;
    static_assert(sizeof nonce == sizeof position + sizeof write_count);
    std::memcpy(nonce.data(), &position, sizeof position);
    std::memcpy(nonce.data() + sizeof position, &write_count, sizeof write_count);
    auto* const data = reinterpret_cast<unsigned char*>(bytes.data());
    ::crypto_stream_chacha20_ietf_xor(data, data, bytes.size(), nonce.data(), key_.data());
}

}  // namespace platform
