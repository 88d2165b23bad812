#include "store/health/database_files.h"

#include <fcntl.h>
#include <sodium.h>
#include <unistd.h>

#include "base/failure.h"
#include "base/files.h"
#include "base/ids.h"

namespace health {

namespace {

constexpr const char* cannot_verify = "Cannot verify database files";

std::optional<std::string> optional_fingerprint(const std::filesystem::path& file, bool also_empty) {
    std::error_code error;
    const std::uintmax_t size = std::filesystem::file_size(file, error);
    if (error == std::errc::no_such_file_or_directory) return std::nullopt;
    if (error) throw Failure{cannot_verify};
    if (size == 0 && !also_empty) return std::nullopt;
    return fingerprint(file);
}

}  // namespace

std::filesystem::path with_suffix(std::filesystem::path file, std::string_view suffix) {
    return file += suffix;
}

std::string fingerprint(const std::filesystem::path& file) {
    const base::Descriptor opened{::open(file.c_str(), O_RDONLY | O_CLOEXEC)};
    if (!opened) throw Failure{cannot_verify};
    crypto_hash_sha256_state state;
    ::crypto_hash_sha256_init(&state);
    std::string piece(1 << 20, '\0');
    for (;;) {
        const ssize_t count = ::read(opened.get(), piece.data(), piece.size());
        if (count < 0 && errno == EINTR) continue;
        if (count < 0) throw Failure{cannot_verify};
        if (count == 0) break;
        ::crypto_hash_sha256_update(&state, reinterpret_cast<const unsigned char*>(piece.data()),
                                    static_cast<unsigned long long>(count));
    }
    std::string digest(crypto_hash_sha256_BYTES, '\0');
    ::crypto_hash_sha256_final(&state, reinterpret_cast<unsigned char*>(digest.data()));
    return base::hex(digest);
}

Json identity_of_files(const std::filesystem::path& folder) {
    const auto file = folder / workspace_file;
    const auto value = [](const std::optional<std::string>& found) { return found ? Json(*found) : Json(); };
    return {{"database", value(optional_fingerprint(file, true))},
            {"wal", value(optional_fingerprint(with_suffix(file, "-wal"), false))},
            {"journal", value(optional_fingerprint(with_suffix(file, "-journal"), false))}};
}

store::Connection open_for_check(const std::filesystem::path& file) {
    return base::or_say("Cannot open the database to check it", [&] {
        return store::Connection{file, store::Connection::read_only};
    });
}

std::vector<std::string> findings(store::Connection& db, const char* check) {
    store::Rows rows = base::or_say("Cannot check the database", [&] { return db.query(check); });
    return base::or_say("The database check could not finish", [&] {
        std::vector<std::string> found;
        while (rows.next())
            found.push_back(rows.text_copy(0));
        return found;
    });
}

bool is_sound(const std::vector<std::string>& findings) {
    return findings.empty() || (findings.size() == 1 && findings.front() == "ok");
}

void fold_log_into_file(store::Connection& db) {
    db.run("PRAGMA wal_checkpoint(TRUNCATE)");
}

}  // namespace health
