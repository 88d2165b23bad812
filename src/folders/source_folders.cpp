#include "folders/source_folders.h"

#include <algorithm>
#include <chrono>
#include <filesystem>

#include "base/failure.h"
#include "base/text.h"

namespace folders {

namespace {

namespace fs = std::filesystem;

constexpr std::string_view sensitive_words[] = {".claude", ".codex", ".remember", ".ssh",  "backup", "zaloh",
                                                "vps",     "health", "denik",     "deník", "secret"};

bool is_folder(const fs::path& path) {  // false for a link to a folder
    std::error_code error;
    return fs::is_directory(fs::symlink_status(path, error));
}

Json changed_at(const fs::path& folder) {
    std::error_code error;
    const auto time = fs::last_write_time(folder, error);
    if (error) return nullptr;
    const auto since_1970 = std::chrono::file_clock::to_sys(time).time_since_epoch();
    return std::chrono::floor<std::chrono::seconds>(since_1970).count();
}

}  // namespace

Json choose_source_folders(const std::string& base, const std::vector<std::string>& names) {
    if (base.empty()) return {{"id", "agent-folders"}, {"base", ""}, {"allowed", Json::array()}};
    if (!fs::path{base}.is_absolute() || !is_folder(base)) throw Failure{"Choose an existing folder"};
    for (const std::string& name : names) {
        const bool is_plain = !name.empty() && name != "." && name != ".." &&
                              name.find_first_of(std::string_view{"\"'/\\|\0", 6}) == std::string::npos;
        if (!is_plain || !is_folder(fs::path{base} / name))
            throw Failure{name + " is not a subfolder of " + base};
    }
    return {{"id", "agent-folders"}, {"base", base}, {"allowed", names}};
}

Json list_source_folders(const Json& setting, const std::string& base) {
    if (!is_folder(base)) throw Failure{"The folder does not exist"};
    std::vector<std::string> allowed;
    if (base::text_equals(setting, "base", base)) allowed = base::texts(setting, "allowed");

    std::vector<std::pair<std::string, Json>> folders;  // by name in lower case
    std::error_code error;
    fs::directory_iterator next{base, error};
    for (; !error && next != fs::directory_iterator{}; next.increment(error)) {
        const std::string name = next->path().filename().string();
        if (!is_folder(next->path()) || !base::is_utf8(name) || name == ".tavrel-protect") continue;
        const std::string lowered = base::lower(name);
        const auto is_part = [&](std::string_view word) { return lowered.find(word) != lowered.npos; };
        folders.emplace_back(lowered, Json{{"name", name},
                                           {"sensitive", std::ranges::any_of(sensitive_words, is_part)},
                                           {"allowed", std::ranges::count(allowed, name) != 0},
                                           {"changed", changed_at(next->path())}});
    }
    if (error) throw Failure{"Cannot read the folder"};
    std::ranges::stable_sort(folders, {}, &std::pair<std::string, Json>::first);
    Json list = Json::array();
    for (auto& [lowered, folder] : folders)
        list.push_back(std::move(folder));
    return {{"base", base}, {"folders", list}};
}

}  // namespace folders
