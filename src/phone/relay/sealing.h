#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/json.h"

// End-to-end encryption between a phone and this computer, so that the relay can't read anything.
namespace phone {

// Bytes that are wiped from memory when they are no longer needed.
class Secret {
  public:
    explicit Secret(std::string bytes) : bytes_(std::move(bytes)) {}
    ~Secret();
    Secret(const Secret&) = delete;
    const std::string& bytes() const LIFETIME_BOUND { return bytes_; }

  private:
    std::string bytes_;
};
using Key = std::shared_ptr<const Secret>;

// Return this computer's private and public key from its pairing record. Fail if the key is damaged.
Key decode_relay_key(const Json& pairing);
std::string relay_public_key_text(const Json& pairing);

// Returns the key that only this computer and the phone know, null if the phone's public key is invalid.
Key derive_session_key(const Key& private_key, std::string_view pair_id, std::string_view phone);

// Encrypt and decrypt a message. open_from_phone() returns nullopt if it was altered or the key is wrong.
std::string seal_for_phone(const Key& key, std::string text);
std::optional<std::string> open_from_phone(const Key& key, std::string_view sealed);

std::string new_relay_key();  // in the format of the pairing record

}  // namespace phone
