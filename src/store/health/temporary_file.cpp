#include "store/health/temporary_file.h"

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <fcntl.h>
#include <unistd.h>

#include "base/failure.h"
#include "base/ids.h"
#include "store/disk_space.h"
#include "store/health/database_files.h"

namespace health {

namespace {

[[noreturn]] void fail() {
    throw Failure{std::strerror(errno)};
}

// A random name, since process ids are reused.
const std::string& name_of_process() {
    static const std::string name = base::new_uuid() + '.';
    return name;
}

}  // namespace

TemporaryFile::TemporaryFile(std::filesystem::path path)
    : path_(std::move(path)),
      file_(::open(path_.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC | O_NOFOLLOW, 0600)) {
    if (!file_) fail();
}

TemporaryFile::~TemporaryFile() {
    if (!path_.empty()) ::unlink(path_.c_str());
}

void TemporaryFile::publish(const std::filesystem::path& target) {
    const int renamed = ::renameat2(AT_FDCWD, path_.c_str(), AT_FDCWD, target.c_str(), RENAME_NOREPLACE);
    // Some file systems don't support RENAME_NOREPLACE.
    if (renamed != 0 && (errno != EINVAL || ::link(path_.c_str(), target.c_str()) != 0)) fail();
    if (renamed != 0) ::unlink(path_.c_str());
    path_.clear();
    base::sync_folder(target.parent_path());
}

void require_disk_space(const std::filesystem::path& folder, std::uintmax_t bytes) {
    if (!store::has_disk_space(folder, bytes)) throw FullDisk{};
}

std::unique_ptr<TemporaryFile> unfinished_copy(const std::filesystem::path& profile) {
    return unfinished_sibling(backups_folder(profile) / workspace_file);
}

std::unique_ptr<TemporaryFile> unfinished_sibling(const std::filesystem::path& copy) {
    const auto folder =
        writable_backups_folder(copy.parent_path()) / std::filesystem::path{unfinished_folder}.filename();
    base::make_private_folder(folder);
    return std::make_unique<TemporaryFile>(
        folder / (name_of_process() + base::new_uuid() + copy.extension().string()));
}

bool is_from_this_process(std::string_view name) {
    return name.starts_with(name_of_process());
}

std::string temporary_name() {
    return ".tmp" + base::new_uuid().substr(0, 6);
}

}  // namespace health
