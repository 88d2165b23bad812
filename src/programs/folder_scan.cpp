#include "programs/folder_scan.h"

#include <cerrno>
#include <cstring>
#include <dirent.h>
#include <fcntl.h>
#include <memory>
#include <string_view>
#include <unistd.h>

#include "base/failure.h"

namespace programs {

namespace {

constexpr std::size_t max_open_folders = 200;

// Signs of a repository. Git recognizes one by the content of the folder, whatever its name.
struct RepositoryMarkers {
    bool head = false;
    bool objects = false;
    bool references = false;
    bool has_commondir = false;  // "commondir" names the folder with the rest

    void add(std::string_view name) {
        head |= name == "HEAD";
        objects |= name == "objects";
        references |= name == "refs";
        has_commondir |= name == "commondir";
    }
    bool is_repository() const { return has_commondir || (objects && references) || (head && objects); }
};

class Walk {
  public:
    // Either records everything in `scan`, or calls `visit` for the repositories that are not in `known`.
    explicit Walk(FolderScan& scan) : scan_(&scan) {}
    Walk(const std::set<Identity>& known, const RepositoryVisitor& visit) : known_(&known), visit_(&visit) {}

    void run(int top) {
        const OpenFolder owned{top};
        enter(top, ".");
        while (!levels_.empty()) {
            Level& level = levels_.back();
            if (level.inner.empty()) {
                leave();
                continue;
            }
            const std::string name = std::move(level.inner.back());
            level.inner.pop_back();
            enter(level.folder->get(), name);
        }
    }

  private:
    struct Level {
        std::string name;
        std::unique_ptr<OpenFolder> folder;
        std::vector<std::string> inner{};  // subfolders still to be visited
        bool is_repository = false;
        bool has_link = false;  // ".git" refers to a repository elsewhere
    };

    std::string path_to(const char* name) const {
        std::string path;
        for (std::size_t i = 1; i < levels_.size(); ++i)
            path += levels_[i].name + "/";
        return path + name;
    }

    void enter(int parent, const std::string& name) {
        Level level{name, std::make_unique<OpenFolder>(parent, name.c_str())};
        if (!*level.folder) {
            const bool is_gone = errno == ENOENT || errno == ENOTDIR || errno == ELOOP;
            const bool is_of_others = errno == EACCES || errno == EPERM;
            if (is_gone || is_of_others) return;
            throw Failure{std::strerror(errno)};
        }
        if (known_ && known_->contains(level.folder->identity())) return;
        levels_.push_back(std::move(level));
        list();
        if (levels_.size() > max_open_folders) levels_[levels_.size() - max_open_folders - 1].folder->close();
    }

    void list() {
        Level& level = levels_.back();
        const int folder = level.folder->get();
        const std::unique_ptr<DIR, int (*)(DIR*)> entries{::fdopendir(::fcntl(folder, F_DUPFD_CLOEXEC, 0)),
                                                          ::closedir};
        if (!entries) throw Failure{std::strerror(errno)};
        RepositoryMarkers markers;
        while (const dirent* const entry = ::readdir(entries.get())) {
            const std::string_view name = entry->d_name;
            if (name == "." || name == "..") continue;
            markers.add(name);
            inspect_entry(level, *entry);
        }
        const bool is_top = levels_.size() == 1;
        level.is_repository = !is_top && (level.name == ".git" || markers.is_repository());
        if (!scan_ || !level.is_repository) return;
        std::string path = path_to("");
        path.pop_back();
        scan_->repositories.push_back(std::move(path));
        scan_->known_repositories.insert(level.folder->identity());
        level.inner.clear();  // the repository is made read-only as a whole
    }

    void inspect_entry(Level& level, const dirent& entry) {
        const std::string_view name = entry.d_name;
        const bool is_top = levels_.size() == 1;
        if (is_top && (name == ".git" || name == ".tavrel-program-tmp")) return;  // protected separately
        const bool is_link = name == ".git" && entry.d_type != DT_DIR;
        mode_t type = DTTOIF(entry.d_type);
        struct stat status {};
        if (entry.d_type == DT_UNKNOWN || is_link || (scan_ && entry.d_type == DT_REG)) {
            if (::fstatat(level.folder->get(), entry.d_name, &status, AT_SYMLINK_NOFOLLOW) != 0) return;
            type = status.st_mode & S_IFMT;
        }
        if (type == S_IFDIR) {
            level.inner.emplace_back(name);
        } else if (name == ".git") {
            if (known_) level.has_link = !known_->contains(identity_of(status));
            if (scan_) add_link(entry.d_name, type, identity_of(status));
        } else if (scan_ && type == S_IFSOCK) {
            scan_->sockets.push_back(path_to(entry.d_name));
        } else if (scan_ && type == S_IFREG && status.st_nlink > 1) {
            scan_->hard_linked.push_back(path_to(entry.d_name));
        }
    }

    void add_link(const char* name, mode_t type, Identity identity) {
        (type == S_IFLNK ? scan_->links : scan_->repositories).push_back(path_to(name));
        scan_->known_repositories.insert(identity);
    }

    // Reports a folder after its content, since the callback may rename entries.
    void leave() {
        const Level& level = levels_.back();
        if (visit_ && level.has_link) (*visit_)({level.folder->get(), path_to(""), true});
        if (visit_ && level.is_repository) (*visit_)({level.folder->get(), path_to(""), false});
        if (levels_.size() > 1) levels_[levels_.size() - 2].folder->reopen_from_subfolder(*level.folder);
        levels_.pop_back();
    }

    FolderScan* const scan_ = nullptr;
    const std::set<Identity>* const known_ = nullptr;
    const RepositoryVisitor* const visit_ = nullptr;
    std::vector<Level> levels_;
};

}  // namespace

OpenFolder::OpenFolder(int parent, const char* name) {
    constexpr int flags = O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC;
    folder_.reset(::openat(parent, name, O_RDONLY | flags));
    if (!folder_ && errno == EACCES) {
        const base::Descriptor closed{::openat(parent, name, O_PATH | flags)};
        if (!closed) return;
        grant_owner_access(closed.get());
        folder_.reset(::openat(parent, name, O_RDONLY | flags));
    } else if (folder_) {
        grant_owner_access(folder_.get());
    }
}

OpenFolder::OpenFolder(int folder) : folder_(::fcntl(folder, F_DUPFD_CLOEXEC, 0)) {
    grant_owner_access(folder);
}

OpenFolder::~OpenFolder() {
    if (folder_ && were_permissions_changed_) ::fchmod(folder_.get(), status_.st_mode & 07777);
}

void OpenFolder::reopen_from_subfolder(const OpenFolder& inner) {
    if (folder_) return;
    folder_.reset(::openat(inner.get(), "..", O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    struct stat status {};
    if (!folder_ || ::fstat(folder_.get(), &status) != 0 || identity_of(status) != identity())
        throw Failure{std::strerror(ESTALE)};
}

void OpenFolder::grant_owner_access(int folder) {
    const std::string path = "/proc/self/fd/" + std::to_string(folder);
    if (::stat(path.c_str(), &status_) != 0 || (status_.st_mode & S_IRWXU) == S_IRWXU) return;
    were_permissions_changed_ = ::chmod(path.c_str(), (status_.st_mode & 07777) | S_IRWXU) == 0;
}

Identity identity_of(const struct stat& status) {
    return {status.st_dev, status.st_ino};
}

FolderScan scan_folder(int folder) {
    FolderScan found;
    Walk{found}.run(folder);
    return found;
}

void visit_new_repositories(int folder, const std::set<Identity>& known, const RepositoryVisitor& visit) {
    Walk{known, visit}.run(folder);
}

}  // namespace programs
