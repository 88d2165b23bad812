#include "store/health/password_key.h"

#include <limits>
#include <sodium.h>

#include "base/failure.h"
#include "base/ids.h"
#include "base/text.h"
#include "ciphers/ciphers.h"
#include "platform/seal.h"
#include "store/health/damaged_table.h"

namespace health {

namespace {

using store::Connection;
using store::quote_identifier;

constexpr std::string_view magic = "TVP1";
constexpr std::size_t nonce_size = 12;
constexpr std::size_t tag_size = 16;
constexpr std::string_view known_text = "tavrel-portable-check1";
static_assert(known_text.size() == 22);

using Change = std::function<std::optional<std::string>(std::string_view value)>;

std::int64_t change_column(Connection& db, const BlobColumn& blob, const Change& change) {
    struct Row {
        std::int64_t number;
        std::string value;
    };
    const std::string table = quote_identifier(blob.first);
    const std::string column = quote_identifier(blob.second);
    const std::string select = "SELECT rowid," + column + " FROM " + table + " WHERE typeof(" + column +
                               ")='blob' AND rowid>?1 ORDER BY rowid LIMIT 256";
    const std::string update = "UPDATE " + table + " SET " + column + "=?1 WHERE rowid=?2";
    std::int64_t after = std::numeric_limits<std::int64_t>::min();
    std::int64_t changed = 0;
    while (true) {
        std::vector<Row> batch;
        base::or_fail("Cannot read the backup", [&] {
            store::Rows rows = db.query(select, after);
            while (rows.next())
                batch.push_back({rows.integer(0), rows.text_copy(1)});
        });
        if (batch.empty()) return changed;
        after = batch.back().number;
        for (const Row& row : batch) {
            const std::optional<std::string> value = change(row.value);
            if (!value) continue;
            base::or_fail("Cannot write the backup",
                          [&] { db.run(update, store::Blob{*value}, row.number); });
            ++changed;
        }
    }
}

std::int64_t change_all(Connection& db, const std::vector<BlobColumn>& columns, const Change& change) {
    base::or_fail("Cannot write the backup", [&] { db.run_script("PRAGMA synchronous=OFF; BEGIN"); });
    std::int64_t changed = 0;
    for (const BlobColumn& column : columns)
        changed += change_column(db, column, change);
    base::or_fail("Cannot write the backup", [&] { db.run_script("COMMIT"); });
    return changed;
}

template <class Open>
std::optional<std::string> value_if_opened(Open&& open) {
    try {
        return open();
    } catch (const Failure&) {
        return std::nullopt;
    }
}

}  // namespace

PasswordKey::PasswordKey(std::string_view password, std::string_view salt)
    : key_(crypto_aead_aes256gcm_KEYBYTES, '\0') {
    constexpr unsigned long long passes = 2;
    constexpr std::size_t memory = 19'456 * 1024;
    const bool is_derived =
        ::sodium_init() >= 0 && salt.size() == crypto_pwhash_SALTBYTES &&
        ::crypto_pwhash(reinterpret_cast<unsigned char*>(key_.data()), key_.size(), password.data(),
                        password.size(), reinterpret_cast<const unsigned char*>(salt.data()), passes, memory,
                        crypto_pwhash_ALG_ARGON2ID13) == 0;
    if (!is_derived) throw Failure{"The password key could not be made"};
}

PasswordKey::~PasswordKey() {
    ::sodium_memzero(key_.data(), key_.size());
}

std::string PasswordKey::seal(std::string_view text) const {
    const std::string nonce = base::random_bytes(nonce_size);
    return base::or_fail("Encryption failed", [&] {
        return std::string{magic} + nonce + ciphers::module().encrypt(key_, nonce, text, {});
    });
}

std::string PasswordKey::open(std::string_view sealed) const {
    if (sealed.size() < magic.size() + nonce_size + tag_size || !sealed.starts_with(magic))
        throw Failure{"The backup is damaged"};
    sealed.remove_prefix(magic.size());
    std::optional<std::string> text =
        ciphers::module().decrypt(key_, sealed.substr(0, nonce_size), sealed.substr(nonce_size), {});
    if (!text) throw Failure{"Wrong password, or the backup is damaged"};
    return std::move(*text);
}

std::string PasswordKey::check_value() const {
    return seal(known_text);
}

void PasswordKey::check(std::string_view value) const {
    if (value_if_opened([&] { return open(value); }) != known_text) throw Failure{"Wrong password"};
}

std::vector<BlobColumn> blob_columns(Connection& db) {
    return base::or_fail("Cannot read the backup", [&] {
        std::vector<BlobColumn> found;
        store::Rows rows = db.query(
            "SELECT t.name,c.name,c.type FROM sqlite_schema t JOIN pragma_table_info(t.name) c WHERE "
            "t.type='table' AND t.name NOT LIKE 'sqlite_%' ORDER BY t.rowid,c.cid");
        while (rows.next()) {
            if (base::ascii_lower(rows.text_copy(2)) == "blob")
                found.emplace_back(rows.text_copy(0), rows.text_copy(1));
        }
        return found;
    });
}

std::int64_t seal_for_password(Connection& db, const std::vector<BlobColumn>& columns,
                               const PasswordKey& key) {
    return change_all(db, columns, [&](std::string_view value) -> std::optional<std::string> {
        const auto text = value_if_opened([&] { return platform::open_sealed(value); });
        if (!text) return std::nullopt;
        return key.seal(*text);
    });
}

std::int64_t seal_for_user(Connection& db, const std::vector<BlobColumn>& columns, const PasswordKey& key) {
    platform::make_key();  // a new computer may not have a key yet
    return change_all(db, columns, [&](std::string_view value) -> std::optional<std::string> {
        const auto text = value_if_opened([&] { return key.open(value); });
        if (!text) return std::nullopt;
        return platform::seal(*text);
    });
}

}  // namespace health
