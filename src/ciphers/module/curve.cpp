#include "ciphers/module/curve.h"

#include <memory>
#include <new>
#include <openssl/ec.h>
#include <openssl/obj_mac.h>

namespace ciphers {

namespace {

constexpr std::size_t number_size = 32;

using Number = std::unique_ptr<BIGNUM, void (*)(BIGNUM*)>;
using Point = std::unique_ptr<EC_POINT, void (*)(EC_POINT*)>;

const unsigned char* readable(std::string_view text) {
    return reinterpret_cast<const unsigned char*>(text.data());
}
unsigned char* writable(std::string& text) {
    return reinterpret_cast<unsigned char*>(text.data());
}

const EC_GROUP* curve() {
    static const EC_GROUP* const group = ::EC_GROUP_new_by_curve_name(NID_X9_62_prime256v1);
    if (!group) throw std::bad_alloc{};
    return group;
}

Point new_point() {
    return {::EC_POINT_new(curve()), &::EC_POINT_clear_free};
}

Number read_private(std::string_view private_key) {
    Number number{::BN_bin2bn(readable(private_key), static_cast<int>(private_key.size()), nullptr),
                  &::BN_clear_free};
    const bool is_key = private_key.size() == number_size && !::BN_is_zero(number.get()) &&
                        ::BN_cmp(number.get(), ::EC_GROUP_get0_order(curve())) < 0;
    if (!is_key) number.reset();
    return number;
}

// Reads a public key in uncompressed (4), compressed (2, 3) or compact form (5), null if it is invalid.
// OpenSSL also accepts forms that are not allowed here, and doesn't know the compact one. That lacks the sign
// of y, but for a shared secret either sign works.
Point read_public(std::string other) {
    const char form = other.empty() ? '\0' : other.front();
    const bool is_short = form == 2 || form == 3 || form == 5;
    Point point = new_point();
    if (other.size() != (is_short ? 1 : 2) * number_size + 1 || (!is_short && form != 4))
        return {nullptr, &::EC_POINT_free};
    if (form == 5) other.front() = 2;
    if (::EC_POINT_oct2point(curve(), point.get(), readable(other), other.size(), nullptr) != 1)
        point.reset();
    return point;
}

}  // namespace

std::optional<std::string> public_key(std::string_view private_key) {
    const Number number = read_private(private_key);
    if (!number) return std::nullopt;
    const Point point = new_point();
    std::string bytes(2 * number_size + 1, '\0');
    if (::EC_POINT_mul(curve(), point.get(), number.get(), nullptr, nullptr, nullptr) != 1 ||
        ::EC_POINT_point2oct(curve(), point.get(), POINT_CONVERSION_UNCOMPRESSED, writable(bytes),
                             bytes.size(), nullptr) != bytes.size())
        return std::nullopt;
    return bytes;
}

std::optional<std::string> shared_secret(std::string_view private_key, std::string_view other) {
    const Number number = read_private(private_key);
    const Point point = read_public(std::string{other});
    if (!number || !point) return std::nullopt;
    const Point product = new_point();
    const Number x{::BN_new(), &::BN_clear_free};
    std::string secret(number_size, '\0');
    if (::EC_POINT_mul(curve(), product.get(), nullptr, point.get(), number.get(), nullptr) != 1 ||
        ::EC_POINT_get_affine_coordinates(curve(), product.get(), x.get(), nullptr, nullptr) != 1 ||
        ::BN_bn2binpad(x.get(), writable(secret), static_cast<int>(secret.size())) < 0)
        return std::nullopt;
    return secret;
}

}  // namespace ciphers
