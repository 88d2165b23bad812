#include "folders/common_folder.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/failure.h"
#include "base/files.h"
#include "base/ids.h"
#include "base/text.h"
#include "base/time.h"
#include "folders/folder_checks.h"
#include "platform/folders.h"
#include "store/records.h"

namespace folders {

namespace {

namespace fs = std::filesystem;
using store::Connection;
using store::Table;

constexpr const char* setting_id = "workspace-folder";

constexpr const char* notice =
    "Only the common working-files location changes. Existing files, chat databases, backups and CLI "
    "profiles are not moved. Confirming may create this directory and a temporary write-check file, then "
    "remove that file. Agent tool permissions remain unchanged.";

void check_writable(const fs::path& folder) {
    static constexpr std::string_view content = "Tavrel folder access check";
    const fs::path path = folder / ("tavrel-access-check-" + base::new_uuid() + ".tmp");
    const base::Descriptor file{::open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600)};
    if (!file) throw Failure{"The application cannot write to this folder"};
    const bool written =
        ::write(file.get(), content.data(), content.size()) == static_cast<ssize_t>(content.size()) &&
        ::fsync(file.get()) == 0;
    const bool removed = ::unlink(path.c_str()) == 0;
    if (!written) throw Failure{"Working-folder write check failed; configuration was not changed"};
    if (!removed)
        throw Failure{"Could not remove the temporary access-check file; configuration was not changed"};
}

Json use_folder(Connection& db, const std::string& folder, bool automatic) {
    base::or_fail("Cannot create selected working folder", [&] { base::make_private_folder(folder); });
    check_writable(folder);
    Json setting = {{"id", setting_id},
                    {"kind", "shared-workspace-folder"},
                    {"path", folder},
                    {"configuredAt", base::now_seconds()},
                    {"applicationWriteCheck", "passed"},
                    {"agentPermissions", "unchanged"}};
    if (automatic) setting["automatic"] = true;
    store::save_record(db, Table::settings, setting);
    return setting;
}

// Returns the folder that keeps a test profile's files apart from the user's own. Returns nullopt if it
// belongs to another user, who can create it because the folder for temporary files is shared.
std::optional<fs::path> folder_of_test_profile(const std::string& profile) {
    try {
        const fs::path all = fs::temp_directory_path() / "tavrel-test-profiles";
        base::make_private_folder(all / profile);
        struct stat status {};
        const bool own =
            ::lstat(all.c_str(), &status) == 0 && S_ISDIR(status.st_mode) && status.st_uid == ::geteuid();
        if (own) return all / profile;
    } catch (const std::exception&) {
        // The test profile has no folder then.
    }
    return std::nullopt;
}

// Returns the name of the test profile, nullopt in a normal one.
std::optional<std::string> test_profile() {
    const auto profile = platform::environment("QUARN_WORKSPACE_PROFILE");
    return profile && base::is_plain_id(*profile) ? profile : std::nullopt;
}

// Returns where the default folder is created, so that the first agent can work before the user has chosen
// one. This is the home folder if there is none for documents.
std::optional<fs::path> default_parent() {
    if (const auto profile = test_profile()) return folder_of_test_profile(*profile);
    return platform::documents_folder().value_or(platform::home_folder());
}

}  // namespace

std::optional<fs::path> test_profile_folder() {
    const auto profile = test_profile();
    return profile ? folder_of_test_profile(*profile) : std::nullopt;
}

Json common_folder_status(Connection& db, const fs::path& profile_folder) {
    const store::Record selected = store::load_record_strict(db, Table::settings, setting_id);
    const std::string_view folder = selected ? base::text(*selected, "path") : std::string_view{};
    std::error_code error;
    return {{"selected", selected ? *selected : Json()},
            {"available", fs::is_directory(folder, error)},
            {"installDirectory", platform::executable_path().parent_path().string()},
            {"privateDataDirectory", profile_folder.string()},
            {"agentFileEditingAvailable", false}};
}

Json preview_common_folder(Connection& db, const fs::path& profile_folder, std::string_view folder) {
    const fs::path candidate = check_folder_candidate(folder, profile_folder);
    const store::Record previous = store::load_record_strict(db, Table::settings, setting_id);
    std::error_code error;
    Json preview = {{"path", candidate.string()},
                    {"exists", fs::exists(candidate, error)},
                    {"installDirectory", platform::executable_path().parent_path().string()},
                    {"privateDataDirectory", profile_folder.string()}};
    Json source = preview;
    source["previous"] = previous ? *previous : Json();
    preview["digest"] = base::sha256_hex(base::serialize_json(source));
    preview["notice"] = notice;
    return preview;
}

Json apply_common_folder(Connection& db, const fs::path& profile_folder, std::string_view folder,
                         std::string_view digest, bool confirmed) {
    if (!confirmed) throw Failure{"Review and confirm the folder preview first"};
    const Json preview = preview_common_folder(db, profile_folder, folder);
    if (preview["digest"] != digest)
        throw Failure{"Folder or workspace configuration changed. Preview again."};
    return use_folder(db, preview["path"], false);
}

std::optional<std::string> common_folder(Connection& db, const fs::path& profile_folder) {
    if (const store::Record setting = store::load_record_strict(db, Table::settings, setting_id)) {
        const std::string_view chosen = base::text(*setting, "path");
        if (!chosen.empty()) return std::string{chosen};
    }
    const std::optional<fs::path> parent = default_parent();
    if (!parent) return std::nullopt;
    try {
        const fs::path folder = check_folder_candidate((*parent / "Tavrel").string(), profile_folder);
        return use_folder(db, folder.string(), true)["path"];
    } catch (const Failure&) {
        return std::nullopt;  // the user is asked to choose a folder
    }
}

}  // namespace folders
