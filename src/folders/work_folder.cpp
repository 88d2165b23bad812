#include "folders/work_folder.h"

#include <algorithm>

#include "base/failure.h"
#include "base/files.h"
#include "base/text.h"
#include "folders/common_folder.h"
#include "folders/folder_checks.h"
#include "store/project_slug.h"
#include "store/records.h"

namespace folders {

namespace {

namespace fs = std::filesystem;
using store::Connection;
using store::Record;
using store::Table;

constexpr const char* unavailable = "The project's work folder is unavailable";

bool has_own_folder(const Json& project) {
    return !base::trim(base::text(project, "folder")).empty();
}

// Whether agents may only read the folder and never work in it.
bool is_read_only_source(Connection& db, const fs::path& folder) {
    const Record sources = store::load_record_strict(db, Table::settings, "agent-folders");
    const std::string_view base = sources ? base::text(*sources, "base") : std::string_view{};
    return !base.empty() && base::is_inside(folder, base);
}

// Whether another project uses the same folder name, which is possible for projects from before the names
// were unique.
bool is_taken(Connection& db, std::string_view project, const std::string& name) {
    const auto takes = [&](const Record& other) {
        if (base::text_equals(*other, "id", project) || has_own_folder(*other)) return false;
        try {
            return store::saved_work_slug(*other) == name;
        } catch (const Failure&) {
            return false;
        }
    };
    return std::ranges::any_of(store::load_records(db, Table::projects), takes);
}

fs::path project_subfolder(Connection& db, std::string_view common, std::string_view project,
                           const fs::path& profile_folder) {
    const fs::path base = approved_folder(common, profile_folder);
    const Record stored = store::load_record_strict(db, Table::projects, project);
    const std::string name = store::saved_work_slug(stored ? *stored : Json{{"id", project}});
    if (!project.empty() && is_taken(db, project, name))
        throw Failure{
            "Two projects share a legacy work folder name. Link them to separate folders in Projects; no "
            "files were moved."};

    std::error_code error;
    const fs::file_type present = fs::symlink_status(base / name, error).type();
    if (present == fs::file_type::not_found) {
        base::or_fail("Cannot create the project's work folder",
                      [&] { base::make_private_folder(base / name); });
    } else if (present == fs::file_type::none) {
        throw Failure{unavailable};
    }
    const fs::path folder = base::or_fail(unavailable, [&] { return fs::canonical(base / name); });
    if (folder == base || !base::is_inside(folder, base))
        throw Failure{
            "The project's work folder resolves outside the approved common folder; link a different project "
            "folder explicitly"};
    return approved_folder(folder.string(), profile_folder);
}

}  // namespace

Json folder_setting(Connection& db, std::string_view project) {
    const auto setting = [&](const Json& record, const char* member, const char* source) {
        return Json{{"path", record[member]}, {"source", source}, {"projectId", project}};
    };
    const Record stored = store::load_record_strict(db, Table::projects, project);
    if (stored && has_own_folder(*stored)) return setting(*stored, "folder", "project");
    const Record common = store::load_record_strict(db, Table::settings, "workspace-folder");
    if (common && base::member(*common, "path").is_string()) return setting(*common, "path", "shared");
    return nullptr;
}

fs::path work_folder(Connection& db, std::string_view project, const fs::path& profile_folder) {
    const Json setting = folder_setting(db, project);
    const char* missing_folder_message =
        "Work mode needs a folder: choose the common working folder in Settings or link a folder to this "
        "project";
    if (base::text_equals(setting, "source", "project")) {
        const fs::path folder = approved_folder(base::text(setting, "path"), profile_folder);
        if (!is_read_only_source(db, folder)) return folder;
        missing_folder_message =
            "This project points to a read-only source folder. Choose the common working folder in Settings "
            "so agents can work on a copy.";
    } else if (setting.is_object()) {
        return project_subfolder(db, base::text(setting, "path"), project, profile_folder);
    }
    const std::optional<std::string> common = common_folder(db, profile_folder);
    if (!common) throw Failure{missing_folder_message};
    return project_subfolder(db, *common, project, profile_folder);
}

fs::path folder_for_reading(const Json& setting, const fs::path& profile_folder) {
    return approved_folder(base::text(setting, "path"), profile_folder);
}

}  // namespace folders
