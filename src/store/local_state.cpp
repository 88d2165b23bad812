#include "store/local_state.h"

#include <algorithm>
#include <regex>

#include "base/failure.h"
#include "base/json.h"
#include "base/localize.h"
#include "base/text.h"
#include "platform/seal.h"

namespace store {

namespace {

constexpr std::size_t max_value_bytes = 8 << 20;
constexpr std::int64_t newest_version = 1;

using Check = void (*)(std::string_view value, const char* error_message,
                       const std::vector<std::string_view>& words);

void check_word(std::string_view value, const char* error_message,
                const std::vector<std::string_view>& words) {
    if (std::ranges::find(words, value) == words.end()) throw Failure{error_message};
}

void check_language(std::string_view value, const char* error_message, const std::vector<std::string_view>&) {
    if (!base::is_language(value)) throw Failure{error_message};
}

void check_pins(std::string_view value, const char* error_message, const std::vector<std::string_view>&) {
    const auto is_allowed = [](char c) { return (c >= 'a' && c <= 'z') || c == ','; };
    if (value.size() > 200 || !std::ranges::all_of(value, is_allowed)) throw Failure{error_message};
}

void check_version(std::string_view value, const char* error_message, const std::vector<std::string_view>&) {
    static const std::regex version{
        R"((0|[1-9]\d*)\.(0|[1-9]\d*)\.(0|[1-9]\d*))"
        R"((-(0|[1-9]\d*|\d*[a-zA-Z-][0-9a-zA-Z-]*)(\.(0|[1-9]\d*|\d*[a-zA-Z-][0-9a-zA-Z-]*))*)?)"
        R"((\+[0-9a-zA-Z-]+(\.[0-9a-zA-Z-]+)*)?)"};
    if (value.size() > 20 || !std::regex_match(value.begin(), value.end(), version))
        throw Failure{error_message};
}

// Checks {"version":1,"value":…}. The front end alone interprets the value.
void check_envelope(std::string_view value, const char*, const std::vector<std::string_view>&) {
    const std::optional<Json> envelope = base::parse_json(value);
    if (!envelope) throw Failure{"Invalid state JSON"};
    const Json& version = base::member(*envelope, "version");
    if (!version.is_number_unsigned() || version != 1 || !envelope->contains("value"))
        throw Failure{"Unsupported state version"};
}

struct Entry {
    Check check;
    const char* error_message = "";
    std::vector<std::string_view> words = {};
};

const std::map<std::string, Entry, std::less<>>& entries() {
    static const std::map<std::string, Entry, std::less<>> entries = {
        {"lang", {check_language, "Invalid language"}},
        {"look",
         {check_word,
          "Invalid look",
          {"frost", "prism", "bento", "aurora", "classic", "spatial", "obsidian"}}},
        {"theme",
         {check_word,
          "Invalid theme",
          {"dark", "mint", "mist", "dune", "light", "ocean", "paper", "system", "aurora", "sunset",
           "lavender", "graphite", "cashmere", "porcelain"}}},
        {"iconSet",
         {check_word,
          "Invalid icon set",
          {"auto", "line", "neon", "clay", "prism", "sheen", "swiss", "crystal", "obsidian", "squircle",
           "chromatic", "telemetry"}}},
        {"compactDock", {check_word, "Invalid dock preference", {"0", "1"}}},
        {"advancedMode", {check_word, "Invalid dock preference", {"0", "1"}}},
        {"dockScreensVersion", {check_word, "Invalid dock preference version", {"2"}}},
        {"seenVersion", {check_version, "Invalid version"}},
        {"topBarPins", {check_pins, "Invalid top bar preference"}},
        {"dockScreens", {check_pins, "Invalid dock preference"}},
        {"agents", {check_envelope}},
        {"review", {check_envelope}},
        {"accounts", {check_envelope}},
        {"appMode", {check_envelope}},
        {"chatDrafts", {check_envelope}},
        {"activeAgent", {check_envelope}},
        {"conversations", {check_envelope}},
    };
    return entries;
}

void check_entry(std::string_view key, std::string_view value) {
    const auto entry = entries().find(key);
    if (entry == entries().end() || value.size() > max_value_bytes)
        throw Failure{"Unsupported local data entry"};
    entry->second.check(value, entry->second.error_message, entry->second.words);
}

bool is_from_newer_version(std::string_view value) {
    const std::optional<Json> envelope = base::parse_json(value);
    if (!envelope) return false;
    const Json& version = base::member(*envelope, "version");
    return version.is_number_unsigned() && version > 1;
}

std::string open_value(std::string_view sealed) {
    std::string value = platform::open_sealed(sealed);
    if (!base::is_utf8(value)) throw Failure{"Invalid local data"};
    return value;
}

std::int64_t version_of(Connection& db) {
    Rows rows = db.query("PRAGMA user_version");
    return rows.next() ? rows.integer(0) : 0;
}

}  // namespace

LocalState::LocalState(const std::filesystem::path& file)
    : db_(base::or_fail("Could not open local database", [&] {
          return Connection{file, Connection::read_write};
      })) {
    db_.keep_log_on_close(true);
    const std::int64_t version = base::or_fail("Invalid database", [&] { return version_of(db_); });
    if (version < 0 || version > newest_version) throw Failure{"Database is from a newer Tavrel version"};
    db_.keep_log_on_close(false);
    base::or_fail("Could not initialize local database", [&] {
        db_.run_script(
            "PRAGMA journal_mode=WAL; PRAGMA secure_delete=ON; CREATE TABLE IF NOT EXISTS state (key TEXT "
            "PRIMARY KEY, value BLOB NOT NULL);");
        // Written only once, since a start has to succeed on a full disk, too.
        if (version == 0) db_.run_script("PRAGMA user_version=1");
    });
}

std::map<std::string, std::string> LocalState::load() {
    const std::lock_guard lock{mutex_};
    std::vector<std::pair<std::string, std::string>> stored;
    base::or_fail("Could not read local database", [&] {
        Rows rows = db_.query("SELECT key, value FROM state");
        while (rows.next())
            stored.emplace_back(rows.text(0), rows.text(1));
    });
    std::map<std::string, std::string> values;
    for (const auto& [key, sealed] : stored) {
        if (!entries().contains(key)) continue;
        std::string value = open_value(sealed);
        try {
            check_entry(key, value);
        } catch (const Failure&) {
            // Skips themes that no longer exist, and values of a newer version, which stay stored.
            if (key == "theme" || is_from_newer_version(value)) continue;
            throw;
        }
        values.emplace(key, std::move(value));
    }
    return values;
}

void LocalState::save(const std::string& key, const std::string& value) {
    const std::lock_guard lock{mutex_};
    save_locked(key, value);
}

void LocalState::save_locked(const std::string& key, const std::string& value) {
    check_entry(key, value);
    const auto stored =
        base::or_fail("Could not check the saved preference", [&]() -> std::optional<std::string> {
            Rows rows = db_.query("SELECT value FROM state WHERE key=?1", key);
            if (!rows.next()) return std::nullopt;
            return rows.text_copy(0);
        });
    if (stored && is_from_newer_version(open_value(*stored)))
        throw Failure{"This preference was saved by a newer Tavrel version; its data was kept"};
    const std::string sealed = platform::seal(value);
    base::or_fail("Could not save local data", [&] {
        db_.run(
            "INSERT INTO state(key,value) VALUES(?1,?2) ON CONFLICT(key) DO UPDATE SET value=excluded.value",
            key, Blob{sealed});
    });
}

std::vector<std::string> LocalState::restore(const Json& values) {
    const std::lock_guard lock{mutex_};
    std::vector<std::string> refused;
    Savepoint savepoint{db_, "restore_state"};
    for (const auto& [key, value] : values.items()) {
        try {
            if (!value.is_string()) throw Failure{"Invalid local data"};
            save_locked(key, value.get<std::string>());
        } catch (const Failure&) {
            refused.push_back(key);
        }
    }
    if (!refused.empty()) return refused;
    if (!values.contains("chatDrafts")) db_.run("DELETE FROM state WHERE key='chatDrafts'");
    savepoint.release();
    return refused;
}

}  // namespace store
