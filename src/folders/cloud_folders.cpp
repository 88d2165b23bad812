#include "folders/cloud_folders.h"

#include <algorithm>
#include <filesystem>

#include "base/json_file.h"
#include "platform/folders.h"

namespace folders {

namespace {

namespace fs = std::filesystem;

// Returns the folder that Dropbox has recorded in its own info file.
std::optional<std::string> read_dropbox_info(const fs::path& file) {
    const Json info = base::read_json_file(file);
    for (const char* const kind : {"personal", "business"}) {
        if (const auto path = base::optional_text(base::member(info, kind), "path")) return path;
    }
    return std::nullopt;
}

fs::path dropbox_folder(const fs::path& home) {
    std::vector<fs::path> info_folders;
    for (const char* const variable : {"LOCALAPPDATA", "APPDATA"}) {
        if (const auto folder = platform::environment(variable))
            info_folders.push_back(fs::path{*folder} / "Dropbox");
    }
    info_folders.push_back(home / ".dropbox");
    for (const fs::path& info_folder : info_folders) {
        if (const auto folder = read_dropbox_info(info_folder / "info.json")) return *folder;
    }
    return home / "Dropbox";
}

}  // namespace

Json cloud_folders() {
    Json found = Json::array();
    const auto add_if_exists = [&](const char* name, const fs::path& folder) {
        std::error_code error;
        if (!folder.is_absolute() || !fs::is_directory(folder, error)) return;
        const auto is_same = [&](const Json& other) { return fs::path{base::text(other, "path")} == folder; };
        if (std::ranges::none_of(found, is_same))
            found.push_back({{"name", name}, {"path", folder.string()}});
    };
    const fs::path home = platform::environment("HOME").value_or("");
    add_if_exists("iCloud Drive", home / "iCloudDrive");
    add_if_exists("OneDrive", platform::environment("OneDrive").value_or(""));
    add_if_exists("OneDrive", platform::environment("OneDriveConsumer").value_or(""));
    add_if_exists("OneDrive", home / "OneDrive");
    add_if_exists("OneDrive (work)", platform::environment("OneDriveCommercial").value_or(""));
    add_if_exists("Dropbox", dropbox_folder(home));
    add_if_exists("Google Drive", home / "Google Drive");
    return found;
}

}  // namespace folders
