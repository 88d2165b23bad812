#include "programs/temporary_folder.h"

#include <algorithm>

#include "base/failure.h"
#include "base/files.h"
#include "base/ids.h"
#include "base/json.h"
#include "platform/child.h"
#include "programs/policy_folder.h"
#include "programs/unsynced_file.h"

namespace programs {

namespace {

namespace fs = std::filesystem;

constexpr const char* owner_file = "tavrel-temp-owner";
constexpr std::string_view registration_prefix = "temporary-";
constexpr std::string_view registration_extension = ".json";

fs::path registration_of(const fs::path& policy_folder, const std::string& id) {
    return policy_folder / (std::string{registration_prefix} + id + std::string{registration_extension});
}

bool is_canonical(const fs::path& path) {
    std::error_code error;
    return fs::canonical(path, error) == path && !error;
}

// Returns the registered folder if it is still ours. It may be missing or unmarked, if the process was killed
// while creating it.
std::optional<fs::path> find_registered(const fs::path& policy_folder, const fs::path& registration,
                                        const std::string& id) {
    const auto root = base::parse_json(base::read_file(registration, 64 * 1024, false));
    if (!root || !root->is_string()) return std::nullopt;
    const fs::path work = root->get<std::string>();
    const fs::path folder = work / temporary_folders / id;
    if (!is_canonical(work)) return std::nullopt;
    std::error_code error;
    if (!fs::exists(folder, error) || fs::is_empty(folder, error)) return folder;
    if (!is_canonical(folder)) return std::nullopt;
    if (base::read_file(folder / owner_file, 64 * 1024, false) != policy_folder.string()) return std::nullopt;
    return folder;
}

// Removes the folder, and its parent if no other run uses that. The program could have replaced either with a
// symlink.
bool remove_with_empty_parent(const fs::path& folder) {
    if (is_canonical(folder)) force_remove(folder);
    std::error_code ignored;
    if (is_canonical(folder.parent_path())) fs::remove(folder.parent_path(), ignored);
    return !is_canonical(folder);
}

}  // namespace

bool is_uuid(std::string_view name) {
    constexpr std::string_view form = "xxxxxxxx-xxxx-xxxx-xxxx-xxxxxxxxxxxx";
    return name.size() == form.size() && std::ranges::equal(name, form, [](char c, char expected) {
               const bool is_digit =
                   (c >= '0' && c <= '9') || (c >= 'a' && c <= 'f') || (c >= 'A' && c <= 'F');
               return expected == 'x' ? is_digit : c == '-';
           });
}

void force_remove(const fs::path& folder) {
    std::error_code error;
    fs::remove_all(folder, error);
    if (!error) return;
    // The folders are nested too deeply for the number of open files, or the program has removed permissions.
    const char* const script = "chmod -R u+rwx -- \"$1\"; rm -rf -- \"$1\"";
    try {
        platform::run_program({.arguments = {"/bin/sh", "-c", script, "sh", folder.string()}, .folder = "/"});
    } catch (const std::exception&) {
        // The folder remains.
    }
}

TemporaryFolder::TemporaryFolder(const Policy& policy) {
    if (real_path(policy.root) != policy.root) throw Failure{"A sandbox path changed; start a new run."};
    const fs::path parent = policy.root / temporary_folders;
    const std::string id = base::new_uuid();
    path_ = parent / id;
    registration_ = registration_of(policy.home, id);
    base::or_fail("Cannot register program temporary files",
                  [&] { write_unsynced_file(registration_, base::serialize_json(policy.root.string())); });
    try {
        base::or_fail("Cannot prepare the program's private temporary directory",
                      [&] { base::make_private_folder(parent); });
        if (!is_canonical(parent)) throw Failure{"Program temporary directory is outside its work folder"};
        base::or_fail("Cannot prepare program temporary files", [&] { base::make_private_folder(path_); });
        base::or_fail("Cannot mark program temporary files",
                      [&] { write_unsynced_file(path_ / owner_file, policy.home.string()); });
    } catch (...) {
        remove();
        throw;
    }
}

TemporaryFolder::~TemporaryFolder() {
    remove();
}

void TemporaryFolder::remove() const {
    std::error_code ignored;
    if (remove_with_empty_parent(path_)) fs::remove(registration_, ignored);
}

bool remove_temporary_folders(const fs::path& policy_folder) {
    bool all = true;
    for (const fs::path& entry : base::entries_of(policy_folder)) {
        const std::string name = entry.filename().string();
        if (!name.starts_with(registration_prefix) || !name.ends_with(registration_extension)) continue;
        const std::string id = name.substr(
            registration_prefix.size(),
            name.size() - std::min(name.size(), registration_prefix.size() + registration_extension.size()));
        if (!is_uuid(id)) continue;
        try {
            const auto folder = find_registered(policy_folder, entry, id);
            if (folder && !remove_with_empty_parent(*folder)) all = false;
        } catch (const std::exception&) {
            // The registration refers to nothing that could be removed.
        }
    }
    return all;
}

}  // namespace programs
