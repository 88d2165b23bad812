#include "support/report.h"

#include <algorithm>
#include <fmt/format.h>
#include <sys/utsname.h>
#include <tavrel_version.h>

#include "base/failure.h"
#include "base/files.h"
#include "base/ids.h"
#include "base/redact.h"
#include "base/text.h"
#include "base/time.h"
#include "providers/quoted_errors.h"
#include "runs/failure_cause.h"
#include "store/health/database_files.h"
#include "store/health/profile_files.h"
#include "store/records.h"
#include "store/task_members.h"

namespace support {

namespace {

using store::Connection;
using store::Record;
using store::Table;

constexpr std::size_t max_failed_runs = 15;
constexpr std::size_t max_message_length = 300;

// Returns `fallback` if reading fails, since the rest of the report is still useful.
template <class Read>
auto read_or(Read read, decltype(read()) fallback) {
    try {
        return read();
    } catch (const std::exception&) {
        return fallback;
    }
}

std::uintmax_t megabytes(const std::filesystem::path& file) {
    std::error_code error;
    const std::uintmax_t bytes = std::filesystem::file_size(file, error);
    return error ? 0 : bytes / 1'000'000;
}

std::int64_t count(Connection& db, const char* table) {
    return read_or(
        [&] {
            store::Rows rows = db.query(fmt::format("SELECT count(*) FROM main.{}", table));
            return rows.next() ? rows.integer(0) : 0;
        },
        std::int64_t{0});
}

std::string describe_account(const Record& account) {
    const Json& models = base::member(*account, "models");
    return fmt::format("{} ({}), {}, {} sign-in{}", base::text(*account, "method", "?"),
                       base::text(*account, "provider", "?"), base::text(*account, "status", "?"),
                       base::text_equals(*account, "profile", "default") ? "shared" : "own",
                       models.is_array() ? fmt::format(", {} models", models.size()) : "");
}

std::vector<std::string> accounts(Connection& db) {
    std::vector<std::string> lines;
    for (const Record& account :
         read_or([&] { return store::load_records(db, Table::accounts); }, std::vector<Record>{}))
        lines.push_back(fmt::format("  {}: {}", lines.size() + 1, describe_account(account)));
    if (lines.empty()) lines.emplace_back("  none");
    return lines;
}

std::string backups(const std::filesystem::path& profile, std::int64_t now) {
    constexpr std::int64_t hour = 3600;
    const auto copies = health::automatic_backups(health::backups_folder(profile));
    if (copies.empty()) return "  no automatic copies";
    return fmt::format("  {} automatic copies, the newest {} hours old", copies.size(),
                       std::max<std::int64_t>(now - copies.front().time, 0) / hour);
}

std::optional<std::string> start_times(Connection& db) {
    const Record row = store::load_record(db, Table::settings, "startup-times");
    if (!row || base::array(*row, "recent").empty()) return std::nullopt;
    std::vector<std::string> times;
    for (const Json& start : base::array(*row, "recent")) {
        const Json& time = base::member(start, "ms");
        if (time.is_number_unsigned()) times.push_back(std::to_string(time.get<std::uint64_t>()));
    }
    return "Recent start times (ms): " + base::join(times, ", ");
}

std::int64_t creation(const Record& task) {
    return std::max<std::int64_t>(base::integer(*task, "createdAt"), 0);
}

// Removes the names of attached files, which some errors contain.
std::string error_of(const Json& task) {
    std::string error{base::text(task, "error")};
    for (const std::string& file : base::texts(task, store::task::chosen_files))
        if (const std::string name = std::filesystem::path{file}.filename(); !name.empty())
            error = base::replace_all(error, name, "[file]");
    return error;
}

std::vector<std::string> failed_runs(Connection& db) {
    auto tasks = read_or([&] { return store::find_records(db, Table::tasks, {.statuses = {"failed"}}); },
                         std::vector<Record>{});
    std::ranges::stable_sort(tasks, std::greater{}, creation);
    tasks.resize(std::min(tasks.size(), max_failed_runs));
    std::vector<std::string> lines;
    for (const Record& task : tasks) {
        lines.push_back(fmt::format("  {} UTC · {} · {}", base::utc_date_time(creation(task)),
                                    base::text(base::member(*task, "accountSnapshot"), "method", "?"),
                                    describe_failed_run(error_of(*task))));
    }
    if (lines.empty()) lines.emplace_back("  none");
    return lines;
}

// Cuts the text off at the first path: names can contain spaces, so the end of a path is unknown.
std::string cut_before_path(std::string_view text) {
    constexpr std::string_view delimiters = " \t\n\"'`([{<=:";
    for (std::size_t at = text.find('/'); at < text.size(); at = text.find('/', at + 1)) {
        const bool begins = at == 0 || delimiters.find(text[at - 1]) != std::string_view::npos;
        if (begins && !text.substr(at).starts_with("//")) return std::string{text.substr(0, at)} + "[cesta]";
    }
    return std::string{text};
}

std::string redact_email_addresses(std::string_view text) {
    std::vector<std::string> words;
    for (const std::string_view word : base::words(text)) {
        const std::size_t at = word.find('@');
        const bool is_address = at != std::string_view::npos && word.find('.', at) != std::string_view::npos;
        words.emplace_back(is_address ? "[e-mail]" : word);
    }
    return base::join(words, " ");
}

}  // namespace

std::string system_line() {
    std::string name;
    const std::string release =
        read_or([] { return base::read_file("/etc/os-release", 1 << 16); }, std::string{});
    for (const std::string_view line : base::lines(release)) {
        constexpr std::string_view key = "PRETTY_NAME=";
        if (line.starts_with(key)) name = base::replace_all(std::string{line.substr(key.size())}, "\"", "");
    }
    utsname kernel{};
    if (::uname(&kernel) == 0)
        name += fmt::format("{}{} {}", name.empty() ? "" : ", ", kernel.sysname, kernel.release);
    return name.empty() ? "unknown" : name;
}

std::string describe_failed_run(std::string_view error) {
    const auto quoted_at = providers::find_quoted_error(error);
    std::string text =
        redact_email_addresses(base::redacted_summary(cut_before_path(error.substr(0, quoted_at))));
    if (quoted_at != std::string_view::npos) {
        text += fmt::format(" (its text is left out{})",
                            runs::classify_failure(base::redacted_summary(error)).is_limit
                                ? "; it reads as a usage limit"
                                : "");
    }
    return text.empty() ? "no message" : std::string{base::first_characters(text, max_message_length)};
}

std::string build_report(Connection& db, const std::filesystem::path& profile, std::int64_t now,
                         const std::string& system) {
    std::vector<std::string> lines = {
        "Tavrel support report",
        "Nothing from your chats, notes, files, prompts, keys or tokens is in this file, and no names or "
        "e-mail addresses of accounts, agents or projects.",
        "",
        fmt::format("Created: {} UTC", base::utc_date_time(now)),
        fmt::format("Tavrel: {}", platform::version),
        "Windows: " + system,
        fmt::format("Database: {} MB, write-ahead log {} MB", megabytes(profile / "workspace.sqlite3"),
                    megabytes(profile / "workspace.sqlite3-wal")),
        "",
        "Counts"};
    const auto add = [&](const std::vector<std::string>& more) {
        lines.insert(lines.end(), more.begin(), more.end());
    };
    constexpr std::pair<const char*, const char*> counted[] = {{"Projects", "projects"},
                                                               {"Agents", "agents"},
                                                               {"Conversations", "conversations"},
                                                               {"Runs", "tasks"},
                                                               {"Memory notes", "memory"}};
    for (const auto& [label, table] : counted)
        lines.push_back(fmt::format("  {}: {}", label, count(db, table)));
    add({"", "Connected services"});
    add(accounts(db));
    add({"", "Backups", backups(profile, now), ""});
    if (const auto times = start_times(db)) add({*times, ""});
    lines.push_back(fmt::format("The last {} failed runs (their wording, cleaned of paths and secrets)",
                                max_failed_runs));
    add(failed_runs(db));
    return base::join(lines, "\n");
}

std::string ReportPreview::save(std::string report) {
    const std::string token = base::new_uuid();
    const std::lock_guard lock{mutex_};
    token_ = token;
    report_ = std::move(report);
    return token;
}

std::string ReportPreview::report_for(const std::optional<std::string>& token) const {
    const std::lock_guard lock{mutex_};
    if (token_.empty() || token != token_) throw Failure{"Show the report preview again before saving"};
    return report_;
}

}  // namespace support
