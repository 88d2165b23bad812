#include "folders/folder_checks.h"

#include <algorithm>

#include "base/failure.h"
#include "base/files.h"
#include "base/text.h"
#include "platform/folders.h"
#include "platform/program_home.h"

namespace folders {

namespace {

namespace fs = std::filesystem;

// Folders with credentials, repository data or private data of programs.
constexpr std::string_view excluded_names[] = {".ssh",
                                               ".aws",
                                               ".git",
                                               ".codex",
                                               "ovrela",
                                               "zozeva",
                                               "windows",
                                               "appdata",
                                               ".claude",
                                               "system32",
                                               ".config",
                                               ".local",
                                               ".cache",
                                               "program files",
                                               ".carsobel-secrets",
                                               ".gnupg",
                                               "program files (x86)"};

constexpr std::string_view system_folders[] = {"bin", "boot", "dev", "etc", "lib",   "lib64", "proc",
                                               "run", "sbin", "sys", "usr", "lib32", "libx32"};

// Network file systems, without FUSE types that can also be a local disk.
constexpr std::string_view network_systems[] = {"9p",
                                                "afs",
                                                "ceph",
                                                "cifs",
                                                "coda",
                                                "davfs",
                                                "glusterfs",
                                                "ncpfs",
                                                "nfs",
                                                "nfs4",
                                                "smb3",
                                                "smbfs",
                                                "fuse.cephfs",
                                                "fuse.curlftpfs",
                                                "fuse.davfs2",
                                                "fuse.gvfsd-fuse",
                                                "fuse.glusterfs",
                                                "fuse.rclone",
                                                "fuse.s3fs",
                                                "fuse.sshfs"};

bool is_excluded(const fs::path& resolved) {
    const std::string first = (++resolved.begin())->string();
    const bool is_on_added_disk = resolved.native().starts_with("/run/media/");
    return (std::ranges::count(system_folders, first) != 0 && !is_on_added_disk) ||
           std::ranges::any_of(resolved, [](const fs::path& part) {
               return std::ranges::count(excluded_names, base::lower(part.string())) != 0;
           });
}

// Whether the folder is in the configuration folder of an agent program, which the user may have moved and
// renamed. A configuration folder that also contains the whole home folder is ignored.
bool is_home_of_agent_program(const fs::path& folder) {
    return std::ranges::any_of(platform::program_homes, [&](const platform::ProgramHome& program) {
        const fs::path own = (program.folder() / program.sign_in_file).parent_path();
        return base::is_inside(folder, own) && !base::is_inside(platform::home_folder(), own);
    });
}

// Whether one of the resolved paths contains the other.
bool overlap(const fs::path& one, const fs::path& other) {
    const auto [a, b] = std::mismatch(one.begin(), one.end(), other.begin(), other.end());
    return a == one.end() || b == other.end();
}

// Returns the folder with all links resolved. If it doesn't exist, resolves its parent.
fs::path resolve(const fs::path& folder) {
    std::error_code error;
    if (fs::exists(folder, error)) {
        if (!fs::is_directory(folder, error)) throw Failure{"Choose a directory, not a file"};
        return base::or_fail("Folder is unavailable", [&] { return fs::canonical(folder); });
    }
    const fs::path parent = base::or_fail("Create or choose the parent directory first",
                                          [&] { return fs::canonical(folder.parent_path()); });
    if (!fs::is_directory(parent, error)) throw Failure{"The parent must be a directory"};
    return parent / folder.filename();
}

}  // namespace

std::string expand_tilde(std::string_view written) {
    if (written == "~") return platform::home_folder();
    if (written.starts_with("~/")) return platform::home_folder() / written.substr(2);
    return std::string{written};
}

fs::path check_folder_candidate(std::string_view text, const fs::path& profile_folder) {
    if (text.starts_with("\\\\"))
        throw Failure{"Choose a local drive folder. Network workspaces are not supported yet."};
    fs::path folder{text};
    const bool has_parent_traversal =
        std::ranges::any_of(folder, [](const fs::path& part) { return part == ".."; });
    if (!folder.is_absolute() || has_parent_traversal || text.find('\0') != std::string_view::npos)
        throw Failure{"Choose an absolute local folder without parent traversal"};
    folder = folder.lexically_normal();
    if (!folder.has_filename()) folder = folder.parent_path();

    const fs::path candidate = resolve(folder);
    std::error_code error;
    const fs::path existing = fs::exists(candidate, error) ? candidate : candidate.parent_path();
    if (std::ranges::count(network_systems, platform::file_system_of(existing)) != 0)
        throw Failure{"Choose a local drive folder. Mapped network workspaces are not supported yet."};
    if (candidate == candidate.root_path()) throw Failure{"Choose a named folder, not an entire drive"};
    if (is_excluded(candidate) || is_home_of_agent_program(existing))
        throw Failure{
            "Choose a working-files directory outside system, credential and excluded service folders"};
    for (const fs::path& own : {profile_folder, platform::executable_path().parent_path()}) {
        const fs::path resolved = fs::canonical(own, error);
        if (!error && overlap(candidate, resolved))
            throw Failure{"Keep working files separate from the application and its private data"};
    }
    // The path is stored and shown as text.
    if (!base::is_utf8(candidate.native())) throw Failure{"Choose a folder whose name is readable text"};
    return candidate;
}

fs::path approved_folder(std::string_view text, const fs::path& profile_folder) {
    if (text.empty()) throw Failure{"Choose a common working folder or link a project folder first"};
    const fs::path folder{text};
    std::error_code error;
    if (!folder.is_absolute() || !fs::is_directory(folder, error))
        throw Failure{"The approved working folder is unavailable; no fallback directory was used"};
    return check_folder_candidate(text, profile_folder);
}

}  // namespace folders
