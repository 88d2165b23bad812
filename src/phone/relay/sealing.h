#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/json.h"

// What a phone and this computer say to each other through the relay, which can read none of it.
namespace phone {

// Bytes that are wiped when nobody needs them any more.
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

// This computer's, from the record of its pairing. Fail when the key in it is damaged.
Key decode_relay_key(const Json& pairing);
std::string relay_public_key_text(const Json& pairing);

// The key that only this computer and that phone know; null when the phone's is none.
Key derive_session_key(const Key& own, std::string_view pair, std::string_view phone);

std::string seal_for_phone(const Key& key, std::string text);
std::optional<std::string> open_from_phone(const Key& key,
                                           std::string_view sealed);  // null: altered, or not ours

std::string new_relay_key();  // as the record keeps it

}  // namespace phone
