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
    ino_t number = 0;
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
    void reopen_above(const OpenFolder& inner);

  private:
    void open_up(int folder);

    base::Descriptor folder_;
    struct stat status_ {};
    bool was_closed_ = false;
};

// Entries of a work folder that lead out of it, or that make git run commands. Paths are relative to the
// folder.
struct Found {
    std::vector<std::string> sockets;
    std::vector<std::string> shared;  // files with further hard links, which may be outside
    // Repositories that git would use, except the folder's own: folders, files that refer to one
    // (`repositories`), and symlinks to one (`links`).
    std::vector<std::string> repositories;
    std::vector<std::string> links;
    std::set<Identity> known;  // all repositories and links
};

// Searches the open folder without following symlinks. Skips its own .git.
Found look_through(int folder);

// A repository below the work folder. It is open and writable only during the callback.
struct Repository {
    int folder = -1;
    std::string path;      // of the folder, with a slash at its end
    bool is_link = false;  // the folder's ".git" refers to a repository elsewhere
};
using MeetRepository = std::function<void(const Repository&)>;

// Calls `meet` for each repository that is not in `known`.
void find_new(int folder, const std::set<Identity>& known, const MeetRepository& meet);

}  // namespace programs
