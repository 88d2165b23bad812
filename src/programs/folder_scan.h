#pragma once

#include <compare>
#include <functional>
#include <set>
#include <string>
#include <sys/stat.h>
#include <vector>

#include "base/files.h"

namespace programs {

// Identifies a file. Stays the same when the file is renamed, and differs if another one takes its place.
struct Identity {
    dev_t device = 0;
    ino_t inode = 0;
    auto operator<=>(const Identity&) const = default;
};
Identity identity_of(const struct stat& status);

// An open folder. Gives its owner all permissions while this object exists, because a folder that can't be
// listed must be searched, too: programs can still use entries whose names they know.
class OpenFolder {
  public:
    OpenFolder(int parent, const char* name);
    explicit OpenFolder(int folder);
    ~OpenFolder();
    OpenFolder(const OpenFolder&) = delete;

    explicit operator bool() const { return static_cast<bool>(folder_); }
    int get() const { return folder_.get(); }
    Identity identity() const { return identity_of(status_); }

    // Limits the number of open descriptors while a deep folder is searched.
    void close() { folder_.reset(); }
    void reopen_from_subfolder(const OpenFolder& inner);

  private:
    void grant_owner_access(int folder);

    base::Descriptor folder_;
    struct stat status_ {};
    bool were_permissions_changed_ = false;
};

// Entries of a work folder that lead out of it, or that make git run commands. Paths are relative to the
// folder.
struct FolderScan {
    std::vector<std::string> sockets;
    std::vector<std::string> hard_linked;  // files with further hard links, which may be outside
    // Repositories that git would use, except the folder's own: folders, files that refer to one
    // (`repositories`), and symlinks to one (`links`).
    std::vector<std::string> repositories;
    std::vector<std::string> links;
    std::set<Identity> known_repositories;  // all repositories and links
};

// Searches the open folder without following symlinks. Skips its own .git.
FolderScan scan_folder(int folder);

// A repository below the work folder. It is open and writable only during the callback.
struct Repository {
    int folder = -1;
    std::string path;      // of the folder, with a slash at its end
    bool is_link = false;  // the folder's ".git" refers to a repository elsewhere
};
using RepositoryVisitor = std::function<void(const Repository&)>;

// Calls `visit` for each repository that is not in `known`.
void visit_new_repositories(int folder, const std::set<Identity>& known, const RepositoryVisitor& visit);

}  // namespace programs
