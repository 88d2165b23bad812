#pragma once

#include <compare>
#include <functional>
#include <set>
#include <string>
#include <sys/stat.h>
#include <vector>

#include "base/files.h"

namespace programs {

// It stays when a file is renamed, and differs when another takes its place.
struct Identity {
    dev_t device = 0;
    ino_t number = 0;
    auto operator<=>(const Identity&) const = default;
};
Identity identity_of(const struct stat& status);

// Whoever knows the names in a folder can use it although its mode lets nobody list it. So its owner has
// every right while this object lives.
class OpenFolder {
  public:
    OpenFolder(int parent, const char* name);
    explicit OpenFolder(int folder);
    ~OpenFolder();
    OpenFolder(const OpenFolder&) = delete;

    explicit operator bool() const { return static_cast<bool>(folder_); }
    int get() const { return folder_.get(); }
    Identity identity() const { return identity_of(status_); }

    // On a long way down not all can stay open.
    void close() { folder_.reset(); }
    void reopen_above(const OpenFolder& inner);

  private:
    void open_up(int folder);

    base::Descriptor folder_;
    struct stat status_ {};
    bool was_closed_ = false;
};

// What in a work folder leads out of it, or makes git run commands. Paths are below the folder.
struct Found {
    std::vector<std::string> sockets;
    std::vector<std::string> shared;  // files with a second name, which may lie outside
    // What git would follow, but the folder's own: folders, files that name one, and links to one.
    std::vector<std::string> repositories;
    std::vector<std::string> links;
    std::set<Identity> known;  // all of these
};

// Goes through the open folder without following links, but not into its own .git.
Found look_through(int folder);

// A repository below the work folder, while it is open and may be written to.
struct Repository {
    int folder = -1;
    std::string path;      // of the folder, with a slash at its end
    bool is_link = false;  // the folder's entry ".git" leads to one elsewhere
};
using MeetRepository = std::function<void(const Repository&)>;

// Goes to those that are none of the known.
void find_new(int folder, const std::set<Identity>& known, const MeetRepository& meet);

}  // namespace programs
