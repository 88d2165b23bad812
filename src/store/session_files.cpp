#include "store/session_files.h"

#include <sys/stat.h>

#include "base/text.h"

namespace store {

namespace {

constexpr std::string_view log_extension = ".jsonl";

std::string_view remove_suffix(std::string_view text, std::string_view suffix) {
    if (text.ends_with(suffix)) text.remove_suffix(suffix.size());
    return text;
}

}  // namespace

bool is_file_of_session(std::string_view file_name, std::string_view session, SessionKind kind) {
    const std::string_view name = remove_suffix(file_name, archived_extension);
    const std::string log = std::string{session} + std::string{log_extension};
    if (kind == SessionKind::codex) return name.ends_with('-' + log);
    return name == log || name == session;
}

std::optional<std::string> session_id_in_name(std::string_view file_name) {
    constexpr std::size_t id_size = 36;
    if (file_name.size() <= id_size + log_extension.size() || !file_name.ends_with(log_extension))
        return std::nullopt;
    file_name.remove_suffix(log_extension.size());
    const std::string_view id = file_name.substr(file_name.size() - id_size);
    if (!base::is_utf8(id)) return std::nullopt;
    return std::string{id};
}

bool is_stale_session_file(const std::filesystem::path& file, std::int64_t now) {
    constexpr std::int64_t three_hours = 3 * 3600;
    if (!remove_suffix(file.filename().native(), archived_extension).ends_with(log_extension)) return false;
    struct stat info {};
    return ::lstat(file.c_str(), &info) == 0 && S_ISREG(info.st_mode) &&
           now - info.st_mtim.tv_sec > three_hours;
}

std::filesystem::path folder_of_session_file(std::filesystem::path file) {
    const std::string name{
        remove_suffix(remove_suffix(file.filename().native(), archived_extension), log_extension)};
    return file.replace_filename(name);
}

}  // namespace store
