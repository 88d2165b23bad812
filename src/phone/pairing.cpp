#include "phone/pairing.h"

#include <algorithm>

#include "base/failure.h"
#include "base/text.h"
#include "base/time.h"
#include "phone/devices.h"

namespace phone {

namespace {

constexpr int max_failures = 30;
constexpr int max_client_failures = 5;
constexpr const char* wrong_code = "Kód je špatně nebo vypršel. Na počítači zobraz nový.";

std::string normalize_code(std::string_view code) {
    std::string text{base::trim(code)};
    std::ranges::transform(text, text.begin(), [](char c) { return 'a' <= c && c <= 'z' ? c - 32 : c; });
    return text;
}

}  // namespace

std::string Pairing::create_code() {
    // Without letters and digits that are easily confused.
    std::string code = random_text("ABCDEFGHJKLMNPQRSTUVWXYZ23456789", 8);
    const std::lock_guard lock{mutex_};
    pending_ = Pending{.code = code, .expires = base::now_seconds() + lifetime};
    return code;
}

void Pairing::revoke_code() {
    const std::lock_guard lock{mutex_};
    pending_.reset();
}

std::string Pairing::pair(store::Connection& db, const Json& request, const std::string& client) {
    const std::lock_guard lock{mutex_};
    if (!pending_ || base::now_seconds() >= pending_->expires || pending_->failures >= max_failures ||
        pending_->client_failures[client] >= max_client_failures)
        throw Failure{wrong_code};
    if (normalize_code(base::text(request, "code")) != pending_->code) {
        ++pending_->failures;
        ++pending_->client_failures[client];
        throw Failure{wrong_code};
    }
    pending_.reset();  // used up, even if the next line fails
    return add_device(db, base::text(request, "name", "Telefon"));
}

}  // namespace phone
