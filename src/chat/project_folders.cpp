#include "chat/project_folders.h"

#include <algorithm>
#include <fmt/core.h>
#include <set>

#include "base/failure.h"
#include "base/text.h"
#include "folders/common_folder.h"
#include "platform/folders.h"
#include "store/records.h"

namespace chat {

namespace {

namespace fs = std::filesystem;
using store::Connection;
using store::Record;
using store::Table;

// Whether Windows reserves the name for a device, which it does for any extension.
bool is_reserved_name(std::string_view name) {
    const std::string stem = base::ascii_lower(base::trim(name.substr(0, name.find('.'))));
    if (stem == "con" || stem == "prn" || stem == "aux" || stem == "nul") return true;
    return stem.size() == 4 && (stem.starts_with("com") || stem.starts_with("lpt")) && stem[3] >= '0' &&
           stem[3] <= '9';
}

// Whether the stored name is a direct subfolder of the root.
bool is_single_folder(std::string_view name) {
    if (name.empty() || name == "." || name == ".." || name == other_files) return false;
    while (!name.empty()) {
        const char32_t c = base::next_character(name);
        if (c == '/' || c == '\\' || base::is_control(c)) return false;
    }
    return true;
}

}  // namespace

fs::path files_root(Connection& db) {
    const Record setting = store::load_record_strict(db, Table::settings, "files-root");
    const std::string_view chosen = setting ? base::text(*setting, "path") : std::string_view{};
    if (!chosen.empty()) return chosen;
    if (const auto folder = folders::test_profile_folder()) return *folder / "Tavrel";
    return platform::documents_folder().value_or(platform::home_folder() / "Documents") / "Tavrel";
}

std::string folder_name(std::string_view name) {
    std::string clean;
    while (!name.empty()) {
        const char32_t c = base::next_character(name);
        const bool is_special =
            c < 128 && std::string_view{"<>:\"/\\|?*"}.find(static_cast<char>(c)) != std::string_view::npos;
        base::append_character(clean, is_special || base::is_control(c) ? U' ' : c);
    }
    std::string_view rest = base::trim(clean);
    while (rest.ends_with('.'))
        rest.remove_suffix(1);
    constexpr std::size_t max_bytes = 240;  // file systems allow 255, and a number may follow
    rest = base::first_bytes(base::first_characters(rest, 80), max_bytes);
    if (rest.empty()) return other_files;
    return (is_reserved_name(rest) ? "_" : "") + std::string{rest};
}

std::map<std::string, std::string> assign_folder_names(Connection& db, const std::vector<Record>& projects) {
    constexpr const char* id = "files-folders";
    const Record stored = store::load_record_strict(db, Table::settings, id);
    std::map<std::string, std::string> names;
    std::set<std::string> used_names = {base::lower(other_files)};
    if (const Json& map = stored ? base::member(*stored, "map") : Json(); map.is_object()) {
        for (const auto& [project, name] : map.items()) {
            if (!name.is_string() || !is_single_folder(name.get_ref<const std::string&>())) continue;
            used_names.insert(base::lower(name.get<std::string>()));
            names.emplace(project, name);
        }
    }
    const std::size_t stored_count = names.size();
    for (const Record& project : projects) {
        const std::string project_id{base::text(*project, "id")};
        if (project_id.empty() || names.contains(project_id)) continue;
        const std::string preferred = folder_name(base::text(*project, "name"));
        std::string name = preferred;
        for (int number = 2; !used_names.insert(base::lower(name)).second; ++number)
            name = fmt::format("{} ({})", preferred, number);
        names.emplace(project_id, name);
    }
    if (names.size() != stored_count)
        store::save_record(db, Table::settings, {{"id", id}, {"kind", id}, {"map", names}});
    return names;
}

fs::path project_folder(Connection& db, std::string_view project) {
    const Record stored = store::load_record_strict(db, Table::projects, project);
    if (!stored) throw Failure{"Project not found"};
    return files_root(db) / assign_folder_names(db, {stored}).at(std::string{project});
}

}  // namespace chat
