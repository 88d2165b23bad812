#pragma once

#include <cstdlib>
#include <fcntl.h>
#include <filesystem>
#include <fmt/format.h>
#include <fstream>
#include <sched.h>
#include <string>
#include <sys/mount.h>
#include <unistd.h>

#include "platform/folders.h"
#include "store/test_workspace.h"

// A disk of 50 MB, which holds the temporary files of a test while this object exists. Users other than root
// mount it in their own namespace. Converts to false if that is forbidden, too.
class SmallDisk {
  public:
    SmallDisk() {
        { const TestWorkspace first; }  // creates the home of all tests outside of the small disk
        if (const char* const folder = std::getenv("TMPDIR")) before_ = folder;
        is_mounted_ =
            may_mount() && ::mount("tmpfs", mount_folder_.path.c_str(), "tmpfs", 0, "size=50m") == 0;
        if (is_mounted_) ::setenv("TMPDIR", mount_folder_.path.c_str(), 1);
    }
    ~SmallDisk() {
        if (!is_mounted_) return;
        before_.empty() ? ::unsetenv("TMPDIR") : ::setenv("TMPDIR", before_.c_str(), 1);
        ::umount2(mount_folder_.path.c_str(), MNT_DETACH);
    }
    SmallDisk(const SmallDisk&) = delete;
    explicit operator bool() const { return is_mounted_; }

    std::uintmax_t free() const { return std::filesystem::space(mount_folder_.path).available; }
    // Fills the disk with an unrelated file. Returns its path.
    std::filesystem::path fill() const {
        const std::filesystem::path file = mount_folder_.path / "film";
        const base::Descriptor film{::open(file.c_str(), O_CREAT | O_WRONLY | O_CLOEXEC, 0600)};
        const std::string piece(4096, 'x');
        while (::write(film.get(), piece.data(), piece.size()) > 0) {
        }
        return file;
    }

  private:
    static bool may_mount() {
        // Stored now, because the system reports another path once the process has its own mounts.
        platform::executable_path();
        const uid_t user = ::geteuid();
        const gid_t group = ::getegid();
        if (::unshare(user == 0 ? CLONE_NEWNS : CLONE_NEWUSER | CLONE_NEWNS) != 0) return false;
        if (user != 0) {
            std::ofstream{"/proc/self/setgroups"} << "deny";
            std::ofstream{"/proc/self/uid_map"} << fmt::format("{0} {0} 1", user);
            std::ofstream{"/proc/self/gid_map"} << fmt::format("{0} {0} 1", group);
        }
        return ::mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0;
    }

    TestFolder mount_folder_;
    std::string before_;
    bool is_mounted_ = false;
};
