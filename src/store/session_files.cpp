#include "store/session_files.h"

#include <sys/stat.h>

#include "base/text.h"

namespace store {

namespace {

constexpr std::string_view log_ending = ".jsonl";

std::string_view without(std::string_view text, std::string_view ending) {
    if (text.ends_with(ending)) text.remove_suffix(ending.size());
    return text;
}

}  // namespace

bool is_file_of_session(std::string_view file_name, std::string_view session, SessionKind kind) {
    const std::string_view name = without(file_name, put_away_ending);
    const std::string log = std::string{session} + std::string{log_ending};
    if (kind == SessionKind::codex) return name.ends_with('-' + log);
    return name == log || name == session;
}

std::optional<std::string> session_in(std::string_view file_name) {
    constexpr std::size_t id_size = 36;
    if (file_name.size() <= id_size + log_ending.size() || !file_name.ends_with(log_ending))
        return std::nullopt;
    file_name.remove_suffix(log_ending.size());
    const std::string_view id = file_name.substr(file_name.size() - id_size);
    if (!base::is_utf8(id)) return std::nullopt;
    return std::string{id};
}

bool is_stale_session_file(const std::filesystem::path& file, std::int64_t now) {
    constexpr std::int64_t three_hours = 3 * 3600;
    if (!without(file.filename().native(), put_away_ending).ends_with(log_ending)) return false;
    struct stat info {};
    return ::lstat(file.c_str(), &info) == 0 && S_ISREG(info.st_mode) &&
           now - info.st_mtim.tv_sec > three_hours;
}

std::filesystem::path folder_of_session_file(std::filesystem::path file) {
    const std::string name{without(without(file.filename().native(), put_away_ending), log_ending)};
    return file.replace_filename(name);
}

}  // namespace store
