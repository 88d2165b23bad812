#include "programs/look.h"

#include <dirent.h>
#include <fcntl.h>
#include <memory>
#include <string_view>
#include <sys/stat.h>

#include "base/open_files.h"

namespace programs {

namespace {

// Git takes a folder for a repository by what is in it, whatever it is called.
struct Signs {
    bool head = false;
    bool objects = false;
    bool references = false;
    bool elsewhere = false;  // names the folder that has the rest

    void note(std::string_view name) {
        head |= name == "HEAD";
        objects |= name == "objects";
        references |= name == "refs";
        elsewhere |= name == "commondir";
    }
    bool is_repository() const { return elsewhere || (objects && references) || (head && objects); }
};

class Look {
  public:
    Look(int top, bool files) : top_(top), files_(files) {}

    Found take() {
        waiting_.push_back("");
        while (!waiting_.empty()) {
            const std::string folder = std::move(waiting_.back());
            waiting_.pop_back();
            visit(folder);
        }
        return std::move(found_);
    }

  private:
    void visit(const std::string& folder) {
        const base::Descriptor place = base::open_folder(top_, folder);
        const int opened = place ? ::openat(place.get(), ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC) : -1;
        const std::unique_ptr<DIR, int (*)(DIR*)> entries{opened < 0 ? nullptr : ::fdopendir(opened),
                                                          ::closedir};
        if (!entries) return;
        Signs signs;
        const std::size_t above = waiting_.size();
        const std::string prefix = folder.empty() ? "" : folder + "/";
        while (const dirent* const entry = ::readdir(entries.get())) {
            const std::string_view name = entry->d_name;
            if (name == "." || name == "..") continue;
            signs.note(name);
            look_at(opened, *entry, prefix);
        }
        if (folder.empty() || !signs.is_repository()) return;
        found_.repositories.push_back(folder);
        if (files_) waiting_.resize(above);  // it will be closed as a whole
    }

    void look_at(int folder, const dirent& entry, const std::string& prefix) {
        const std::string path = prefix + entry.d_name;
        unsigned char type = entry.d_type;
        struct stat status {};
        const bool needs_status = type == DT_UNKNOWN || (files_ && type == DT_REG);
        if (needs_status) {
            if (::fstatat(folder, entry.d_name, &status, AT_SYMLINK_NOFOLLOW) != 0) return;
            type = S_ISDIR(status.st_mode) ? DT_DIR : S_ISREG(status.st_mode) ? DT_REG : DT_UNKNOWN;
            if (S_ISSOCK(status.st_mode)) type = DT_SOCK;
        }
        const bool is_own = path == ".git" || path == ".tavrel-program-tmp";
        if (type == DT_DIR && !is_own) waiting_.push_back(path);
        if (type == DT_SOCK) found_.sockets.push_back(path);
        if (type == DT_REG && files_ && status.st_nlink > 1) found_.shared.push_back(path);
    }

    const int top_;
    const bool files_;
    std::vector<std::string> waiting_;
    Found found_;
};

}  // namespace

Found look_through(int folder) {
    return Look{folder, true}.take();
}

std::vector<std::string> find_repositories(int folder) {
    return Look{folder, false}.take().repositories;
}

}  // namespace programs
