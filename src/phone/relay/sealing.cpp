#include "phone/relay/sealing.h"

#include <sodium.h>

#include "base/failure.h"
#include "base/ids.h"
#include "ciphers/ciphers.h"
#include "net/form.h"

namespace phone {

namespace {

constexpr std::size_t key_size = 32;
constexpr std::size_t min_key_size = 24;  // earlier versions omitted leading zeros
constexpr std::size_t nonce_size = 12;
constexpr std::size_t tag_size = 16;
constexpr std::string_view protocol = "tavrel-relay-v1";
constexpr std::string_view to_phone = "c2p";
constexpr std::string_view from_phone = "p2c";

}  // namespace

Secret::~Secret() {
    ::sodium_memzero(bytes_.data(), bytes_.size());
}

Key decode_relay_key(const Json& pairing) {
    std::string bytes = net::decode_base64url(base::text(pairing, "key")).value_or("");
    if (min_key_size <= bytes.size() && bytes.size() < key_size)
        bytes.insert(0, key_size - bytes.size(), '\0');
    auto key = std::make_shared<const Secret>(std::move(bytes));
    if (!ciphers::module().public_key(key->bytes())) throw Failure{"Relay key damaged"};
    return key;
}

std::string relay_public_key_text(const Json& pairing) {
    return net::base64url(ciphers::module().public_key(decode_relay_key(pairing)->bytes()).value());
}

Key derive_session_key(const Key& private_key, std::string_view pair_id, std::string_view phone) {
    const auto other = net::decode_base64url(phone);
    auto shared = other ? ciphers::module().shared_secret(private_key->bytes(), *other) : std::nullopt;
    if (!shared) return nullptr;
    const Secret secret{std::move(*shared)};
    return std::make_shared<const Secret>(ciphers::module().derive_key(secret.bytes(), pair_id, protocol));
}

std::string seal_for_phone(const Key& key, std::string text) {
    std::string sealed = base::random_bytes(nonce_size);
    sealed += ciphers::module().encrypt(key->bytes(), sealed, text, to_phone);
    std::string{}.swap(text);  // frees memory, as responses can be large
    return net::base64url(sealed);
}

std::optional<std::string> open_from_phone(const Key& key, std::string_view sealed) {
    const auto bytes = net::decode_base64url(sealed);
    if (!bytes || bytes->size() < nonce_size + tag_size) return std::nullopt;
    const std::string_view all = *bytes;
    return ciphers::module().decrypt(key->bytes(), all.substr(0, nonce_size), all.substr(nonce_size),
                                     from_phone);
}

std::string new_relay_key() {
    for (;;) {
        const Secret candidate{base::random_bytes(key_size)};
        if (ciphers::module().public_key(candidate.bytes())) return net::base64url(candidate.bytes());
    }
}

}  // namespace phone
