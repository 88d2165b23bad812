#include "tools/source/copy_project.h"

#include <cerrno>
#include <cstdio>
#include <fcntl.h>
#include <fmt/format.h>
#include <sys/sendfile.h>
#include <unistd.h>

#include "base/failure.h"
#include "base/ids.h"
#include "base/open_files.h"
#include "base/text.h"
#include "tools/source/source_marker.h"
#include "tools/source/tools.h"
#include "tools/source/walk.h"

namespace source {

namespace {

namespace fs = std::filesystem;

constexpr std::size_t max_files = 500'000;
constexpr const char* different_source =
    "The work folder already contains a different source note; existing files were kept";
constexpr const char* no_work_folder = "The work folder is unavailable";

// A new file that gets its name only when it is complete, and never replaces an existing one.
class NewFile {
  public:
    NewFile(int folder, const char* failure)
        : folder_(folder),
          temporary_name_(".tavrel-" + base::new_uuid() + ".part"),
          file_(::openat(folder, temporary_name_.c_str(),
                         O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW | O_CLOEXEC, 0600)) {
        if (!file_) throw Failure{failure};
    }
    ~NewFile() {
        if (!temporary_name_.empty()) ::unlinkat(folder_, temporary_name_.c_str(), 0);
    }
    NewFile(const NewFile&) = delete;

    int file() const { return file_.get(); }

    bool publish(const char* name) {  // false if the name is taken
        if (::renameat2(folder_, temporary_name_.c_str(), folder_, name, RENAME_NOREPLACE) == 0) {
            temporary_name_.clear();
            return true;
        }
        // Some file systems lack RENAME_NOREPLACE. Creating a hard link also fails if the name is taken.
        if (errno == EINVAL && ::linkat(folder_, temporary_name_.c_str(), folder_, name, 0) == 0) return true;
        if (errno == EEXIST) return false;
        throw Failure{"Cannot publish the copied file; existing files were kept"};
    }

  private:
    int folder_;
    std::string temporary_name_;
    base::Descriptor file_;
};

bool exists(int folder, const char* name, const std::string& failure) {
    struct stat status {};
    if (::fstatat(folder, name, &status, AT_SYMLINK_NOFOLLOW) == 0) return true;
    if (errno != ENOENT) throw Failure{failure};
    return false;
}

std::string read_source_marker(int folder) {
    struct stat status {};
    if (::fstatat(folder, source_marker_name, &status, AT_SYMLINK_NOFOLLOW) != 0)
        throw Failure{"The source note is unavailable"};
    if (!S_ISREG(status.st_mode)) throw Failure{"The existing source note leads outside the work folder"};
    return read_text(open_entry(folder, source_marker_name), 65'536);
}

// Marks the folder as the copy of the project that `marker` names. Returns false if it belongs to another
// one.
bool claim(int folder, const std::string& marker) {
    if (!exists(folder, source_marker_name, "Cannot inspect the existing source note")) {
        NewFile file{folder, "Cannot stage the source note"};
        if (::write(file.file(), marker.data(), marker.size()) != static_cast<ssize_t>(marker.size()))
            throw Failure{"Cannot note the source"};
        if (file.publish(source_marker_name)) return true;
    }
    return read_source_marker(folder) == marker;
}

base::Descriptor make_folder(int top, const fs::path& inner) {
    base::Descriptor folder = base::open_folder(top, inner, true);
    if (folder) return folder;
    if (errno == ELOOP || errno == ENOTDIR)
        throw Failure{"The copy directory resolves outside the work folder"};
    throw Failure{errno == ENOENT ? "Cannot create the copy directory" : "Cannot inspect the copy directory"};
}

std::string subfolder_for(const fs::path& project) {
    std::string name;
    const std::string written = project.filename().string();
    for (std::string_view rest = written; !rest.empty();) {
        const char32_t c = base::next_character(rest);
        const bool fits = base::is_alphanumeric(c) || c == '-' || c == '.' || c == '_';
        base::append_character(name, fits ? c : U'-');
    }
    name.erase(name.find_last_not_of('.') + 1);
    name.erase(0, name.find_first_not_of('.'));
    if (name.empty()) throw Failure{different_source};
    return name;
}

struct Target {
    fs::path path;
    base::Descriptor folder;
};

Target choose_target(const SharedFolders& shared, const Project& project) {
    Target target{base::or_fail(no_work_folder, [&] { return fs::canonical(shared.copy_target); })};
    const fs::path sources =
        base::or_fail("Source folders are unavailable", [&] { return fs::canonical(shared.base); });
    if (!fs::is_directory(target.path) || base::is_inside(target.path, sources) ||
        base::is_inside(sources, target.path))
        throw Failure{"Copy into a separate work folder, outside the source folders"};
    target.folder.reset(::open(target.path.c_str(), O_PATH | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    if (!target.folder) throw Failure{no_work_folder};

    // The marker is written first, so that an interrupted copy can be matched to its project.
    const std::string marker = base::valid_utf8(project.path().native());
    if (claim(target.folder.get(), marker)) return target;
    const std::string name = subfolder_for(project.path());
    Target inner{target.path / name, make_folder(target.folder.get(), name)};
    if (!claim(inner.folder.get(), marker)) throw Failure{different_source};
    return inner;
}

void copy_content(const OpenEntry& source, int target, const std::string& path) {
    ssize_t count = 0;
    do
        count = ::sendfile(target, source.file.get(), nullptr, 1 << 30);
    while (count > 0 || (count < 0 && errno == EINTR));
    // The agent may change its copy even if the original is read-only.
    const mode_t mode = (source.status.st_mode & 0777) | S_IWUSR;
    const timespec times[] = {source.status.st_atim, source.status.st_mtim};
    if (count < 0 || ::fchmod(target, mode) != 0 || ::futimens(target, times) != 0)
        throw Failure{"Cannot copy " + path};
}

class Copy {
  public:
    Copy(const Project& project, const Target& target)
        : files_(collect_files(project, project.open(""), max_files)),
          reader_(project.folder()),
          top_(target.folder.get()) {}

    void run() {
        for (const File& file : files_)
            ++(copy(file.path) ? copied : kept);
    }

    std::size_t copied = 0;
    std::size_t kept = 0;  // existing files that were kept

  private:
    bool copy(const std::string& path) {
        const std::size_t name = path.rfind('/') + 1;
        if (!folder_ || path.compare(0, name, parent_) != 0) {
            parent_ = path.substr(0, name);
            folder_ = make_folder(top_, parent_);
        }
        if (exists(folder_.get(), path.c_str() + name, "Cannot inspect " + path)) return false;
        const OpenEntry source = reader_.open(path);
        if (!S_ISREG(source.status.st_mode)) throw Failure{"Cannot open the source file"};
        NewFile file{folder_.get(), "Cannot stage the copied file"};
        copy_content(source, file.file(), path);
        return file.publish(path.c_str() + name);
    }

    std::vector<File> files_;
    TreeReader reader_;
    int top_;
    std::string parent_;
    base::Descriptor folder_;
};

}  // namespace

std::string copy_project(const SharedFolders& shared, const Json& arguments) {
    if (shared.copy_target.empty())
        throw Failure{"Copying needs an agent in a work mode (Works in folder, Asks first or Full auto)"};
    const Project project = requested_project(shared, arguments);
    const Target target = choose_target(shared, project);
    Copy copy{project, target};
    copy.run();
    return fmt::format(
        "Copied {} files from {} into your work folder {} ({} already there were kept). Dependency and build "
        "folders were not copied; install or build them there if needed. The original stays unchanged.",
        copy.copied, base::text(arguments, "project"), target.path.native(), copy.kept);
}

}  // namespace source
